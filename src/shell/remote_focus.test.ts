import { expect, test } from 'vitest'
import { moveFocus } from './remote_focus'

test('the direction keys enter a scrolling list, scroll it, leave it, and pass by what is covered', () => {
  const page = document.createElement('div')
  page.style.cssText = 'position: fixed; inset: 0; z-index: 9999; font: 16px/20px monospace'
  page.innerHTML = `
    <style>#rf button { display: block; width: 100px; height: 30px; margin: 0; padding: 0; border: 0 }</style>
    <div id="rf">
      <button>head</button>
      <div style="height: 70px; overflow: auto"><button>1</button><button>2</button><button>3</button></div>
      <button>covered</button>
      <button>foot</button>
      <div style="position: absolute; top: 100px; left: 0; width: 200px; height: 30px"></div>
    </div>`
  document.body.append(page)
  page.querySelector('button')?.focus()
  const go = (key: string, times: number) =>
    Array.from({ length: times }, () => {
      moveFocus(key)
      return document.activeElement?.textContent
    })
  expect(go('ArrowDown', 5)).toEqual(['1', '2', '3', 'foot', 'foot'])
  expect(go('ArrowUp', 4)).toEqual(['3', '2', '1', 'head'])
  page.remove()
})
