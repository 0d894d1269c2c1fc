// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import './secondTap.ts'

/**
 * secondTap.ts keeps the last tap in the module, across tests. Ten seconds lie far beyond its 500
 * milliseconds, so no test begins with a second tap.
 */
let now = 0
const pressed = vi.fn()
beforeEach(() => {
  now += 10_000
  pressed.mockClear()
  document.body.innerHTML = `<div class="page"><button id="add"></button><button id="next"></button><button id="last"></button></div>
    <div class="v-overlay"><button id="save"></button><button id="more"></button></div>
    <div class="v-overlay v-menu"><button id="zetor"></button></div>`
  for (const button of document.querySelectorAll('button')) {
    // jsdom lays nothing out, so each button is said to span 90 to 120 pixels across. A tap at 100
    // or 115 hits that place, one at 130 misses it.
    button.getBoundingClientRect = () => new DOMRect(90, 0, 30, 30)
    for (const type of ['mousedown', 'click']) button.addEventListener(type, () => pressed(button.id))
  }
})

/**
 * `after` counts from the previous tap. `late` delays only the mouse events, not the pointerdown
 * whose time is the one that matters.
 */
function tap(id: string, after: number, { pointerType = 'touch', detail = 1, clientX = 100, late = 0 } = {}) {
  now += after
  const down = Object.assign(new Event('pointerdown', { bubbles: true }), { pointerType })
  const events = ['mousedown', 'click'].map(type => new MouseEvent(type, { bubbles: true, detail, clientX }))
  for (const event of [down, ...events]) {
    // timeStamp can't be assigned, so a property of the event's own covers it.
    Object.defineProperty(event, 'timeStamp', { value: event === down ? now : now + late })
    document.getElementById(id)!.dispatchEvent(event)
  }
}
/** A press is two events, one by a key is one. */
const counted = (id: string) => pressed.mock.calls.filter(([name]) => name === id).length

// A press that goes through counts 2, a swallowed one 0. "more" is 30 pixels off and so near
// enough, but it shares the window of "save" and lies outside that button's place.
test.each([
  ['a thumb', 'add', 200, {}, 0],
  ['a thumb, when it comes late', 'add', 800, {}, 2],
  ['a thumb at another place', 'add', 200, { clientX: 300 }, 2],
  ['a thumb in the same window', 'more', 200, { clientX: 130 }, 2],
  ['a double click', 'add', 200, { pointerType: 'mouse', detail: 2 }, 0],
  ['a quick mouse', 'add', 200, { pointerType: 'mouse' }, 2],
])('the second press of %s', (_, id, after, by, events) => {
  tap('save', 0)
  tap(id, after, by)
  expect(counted(id)).toBe(events)
})

// After a list only 20 pixels count as near: 115 is 15 away and is lost, 137 is 37 away and goes
// through.
test.each([
  ['goes on tapping', 115, 0],
  ['goes on to the next field', 137, 2],
])('whoever has chosen from a list, which closes, and %s', (_, clientX, events) => {
  tap('zetor', 0)
  tap('add', 420, { clientX })
  expect(counted('add')).toBe(events)
})

test('a key goes through at once, and so does the next tap at another place', () => {
  tap('save', 0)
  tap('add', 300)
  // click() has a detail of 0, which lets it pass although the tap before it was swallowed.
  document.getElementById('add')!.click()
  expect(counted('add')).toBe(1)
  tap('add', 100, { clientX: 300 })
  expect(counted('add')).toBe(3)
})

// These buttons all look alike, so the next one in the same place is taken for the same button of
// another row.
test('row after row is taken out as fast as somebody taps', () => {
  for (const [i, id] of ['add', 'next', 'last'].entries()) {
    tap(id, i && 330)
    document.getElementById(id)!.remove()
    expect(counted(id)).toBe(2)
  }
})

test.each([
  ['has given its place to another', 100, 0],
  ['is where it was', 130, 2],
])('a second tap when the first button %s', (_, clientX, events) => {
  document.getElementById('next')!.textContent = 'Přidat'
  tap('add', 0)
  tap('next', 200, { clientX })
  expect(counted('next')).toBe(events)
})

test('a page that was too busy to hear of a tap still knows when it was', () => {
  tap('save', 0)
  tap('add', 200, { late: 900 })
  expect(counted('add')).toBe(0)
})
