import { beforeEach, expect, test } from 'vitest'
import { part } from './markup'
import { hidePanel, panelGone, showPanel } from './panel'

const state = () => part('#x').className
const reachable = () => {
  part('#x button').focus()
  return [document.elementFromPoint(9, 9), document.activeElement].map((el) => part('#x').contains(el))
}

beforeEach(() => {
  document.body.innerHTML =
    '<button id="opener"></button><div id="x" style="position: fixed; inset: 0; animation: none"><button>one</button></div>'
})

test.for(['panel', 'panel kept'])('%s: out of reach when closed, and on its way out for fingers', (name) => {
  const el = part('#x')
  el.className = name
  expect(reachable()).toEqual([false, false])
  part('#opener').focus()
  showPanel(el, part('button', el))
  expect([state(), ...reachable()]).toEqual([`${name} show`, true, true])

  const gone: string[] = []
  hidePanel(el, 9999, () => gone.push(state()))
  expect([state(), document.activeElement?.id]).toEqual([`${name} closing`, 'opener'])
  expect([reachable()[0], gone]).toEqual([false, []])
  showPanel(el, part('button', el)) // in the middle of it
  expect([state(), gone]).toEqual([`${name} show`, [name]])
  hidePanel(el, 9999)
  panelGone(el)
  expect([state(), ...reachable()]).toEqual([name, false, false])
})

test('a panel on its way out is gone before another shows', () => {
  const [one, other] = [part('#x'), document.body.appendChild(document.createElement('div'))]
  one.className = other.className = 'panel'
  showPanel(one)
  hidePanel(one, 9999, () => expect(other.className).toBe('panel'))
  showPanel(other)
  expect([one.className, other.className]).toEqual(['panel', 'panel show'])
})

test('what opened it and is hidden until the end has the focus then, unless somebody else took it', () => {
  const el = part('#x')
  const opener = part('#opener')
  for (const other of [null, document.createElement('input')]) {
    opener.hidden = false
    opener.focus()
    showPanel(el, part('button', el), { modal: true })
    opener.hidden = true
    hidePanel(el, 9999, () => {
      opener.hidden = false
    })
    expect(document.activeElement).toBe(document.body)
    if (other) document.body.append(other)
    other?.focus()
    panelGone(el)
    expect(document.activeElement).toBe(other ?? opener)
  }
})
