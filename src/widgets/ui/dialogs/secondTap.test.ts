// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import './secondTap.ts'

let now = 0
const pressed = vi.fn()
beforeEach(() => {
  now += 10_000
  pressed.mockClear()
  document.body.innerHTML = `<div class="page"><button id="add"></button><button id="next"></button></div>
    <div class="v-overlay"><button id="save"></button><button id="more"></button></div>`
  for (const button of document.querySelectorAll('button'))
    for (const type of ['mousedown', 'click']) button.addEventListener(type, () => pressed(button.id))
})

function tap(id: string, after: number, { pointerType = 'touch', detail = 1, clientX = 100 } = {}) {
  now += after
  const down = Object.assign(new Event('pointerdown', { bubbles: true }), { pointerType })
  const events = ['mousedown', 'click'].map(type => new MouseEvent(type, { bubbles: true, detail, clientX }))
  for (const event of [down, ...events]) {
    Object.defineProperty(event, 'timeStamp', { value: now })
    document.getElementById(id)!.dispatchEvent(event)
  }
}
/** A press is two events, one by a key is one. */
const counted = (id: string) => pressed.mock.calls.filter(([name]) => name === id).length

test.each([
  ['a thumb', 'add', 200, {}, 0],
  ['a thumb, when it comes late', 'add', 800, {}, 2],
  ['a thumb at another place', 'add', 200, { clientX: 300 }, 2],
  ['a thumb in the same window', 'more', 200, {}, 2],
  ['a double click', 'add', 200, { pointerType: 'mouse', detail: 2 }, 0],
  ['a quick mouse', 'add', 200, { pointerType: 'mouse' }, 2],
])('the second press of %s', (_, id, after, by, events) => {
  tap('save', 0)
  tap(id, after, by)
  expect(counted(id)).toBe(events)
})

test('none of many taps gets through to what lies beneath, and a key does at once', () => {
  tap('save', 0)
  for (let i = 0; i < 4; i++) tap('add', 300)
  expect(counted('add')).toBe(0)
  document.getElementById('add')!.click()
  expect(counted('add')).toBe(1)
  tap('add', 100, { clientX: 300 })
  expect(counted('add')).toBe(3)
})

test('what was pressed has given its place to the next in the list', () => {
  tap('add', 0)
  document.getElementById('add')!.remove()
  tap('next', 200)
  expect(counted('next')).toBe(0)
})
