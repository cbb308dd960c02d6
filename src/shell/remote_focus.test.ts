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

test('what stands beside a slider is reached with down, and back with up', () => {
  const page = document.createElement('div')
  page.style.cssText = 'position: fixed; inset: 0; z-index: 9999'
  page.innerHTML = `
    <style>input, button { height: 20px; margin: 0 }</style><div style="display: flex"><input type="number" id="a" style="width: 60px"><input type="range" id="b" style="width: 200px"><button id="c">c</button></div>
    <div style="display: flex"><input type="range" id="d" style="width: 260px"></div>`
  document.body.append(page)
  page.querySelector('input')?.focus()
  const go = (key: string) => {
    moveFocus(key)
    return document.activeElement?.id
  }
  expect(['Down', 'Down', 'Down', 'Up'].map((way) => go(`Arrow${way}`))).toEqual(['b', 'c', 'd', 'b'])
  expect(go('ArrowUp')).toBe('a')
  page.remove()
})

test('up and down lead on within a panel, however far aside the next control stands', () => {
  const page = document.createElement('section')
  page.style.cssText = 'position: fixed; inset: 0; z-index: 9999'
  page.innerHTML = `<header class="head" style="text-align: right"><button>close</button></header><button>first</button><div style="padding-left: 200px"><button>last</button></div>`
  document.body.append(page)
  const to = ['Up', 'Down'].map((way) => {
    page.querySelector<HTMLElement>(':scope > button')?.focus()
    moveFocus(`Arrow${way}`)
    return document.activeElement?.textContent
  })
  expect(to).toEqual(['close', 'last'])
  page.remove()
})

test('down from a tab leads into its list, however far aside its button stands', () => {
  const page = document.createElement('section')
  page.style.cssText = 'position: fixed; inset: 0; z-index: 9999'
  page.innerHTML = `<button role="tab" aria-controls="rfList">all</button>
    <div id="rfList" style="padding: 60px 0 0 300px"><button>import</button></div><button style="width: 600px">foot</button>`
  document.body.append(page)
  page.querySelector('button')?.focus()
  const to = ['', ''].map(() => {
    moveFocus('ArrowDown')
    return document.activeElement?.textContent
  })
  expect(to).toEqual(['import', 'foot'])
  page.remove()
})
