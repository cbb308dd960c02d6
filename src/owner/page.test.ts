import { expect, test } from 'vitest'
import { drawRows } from './page'

test('a table has one row for each item, and a row that stays keeps the focus', () => {
  document.body.innerHTML =
    '<table id="t"><tbody class="rows"></tbody></table><template id="r"><tr><td><button></button></td></tr></template>'
  const draw = (items: string[]) =>
    drawRows(
      {
        table: 't',
        row: 'r',
        none: '-',
        key: (item) => item,
        fill: (row, item) => {
          row.title = item
        },
      },
      items,
    )
  const rows = () => [...document.querySelectorAll<HTMLElement>('#t tr')].map(({ title }) => title)
  draw(['a', 'b', 'c'])
  const button = document.querySelector<HTMLElement>('#t [title=b] button')
  button?.focus()
  draw(['b', 'c'])
  expect(document.activeElement).toBe(button)
  // Errors that a loop throws are alike to the millisecond.
  for (let i = 0; i < 3; i++) draw(['c', 'c', 'b'])
  expect(rows()).toEqual(['c', 'c', 'b'])
})
