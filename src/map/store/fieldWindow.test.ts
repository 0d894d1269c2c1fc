// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { reactive, ref } from 'vue'
import { addDays } from '../../core/data/dates.ts'
import { fieldWindow } from './fieldWindow.ts'

test.each([
  ['goes on', true, undefined],
  ['ends one day', true, addDays(new Date(), 1)],
  ['has ended', false, addDays(new Date(), -1)],
])('the outline of a field that %s can be changed: %s', (_, isOffered, valid_to) => {
  const state = reactive({ showFieldDetailModal: { _id: 'lan', valid_to } })
  const farm = { control: { getClickedLatLng: () => null }, fields: new Map() }
  // An undefined crop name ends the check for crop editing before any role is asked for. The empty
  // editing object suffices too: its start is wrapped, not called.
  const { props } = fieldWindow({ state } as never, farm as never, {} as never, { name: ref(undefined) } as never)
  expect('onPolygonEdit' in props.value).toBe(isOffered)
})

test('fields that lie on its land too are named until there is a border between them, as one hides the others', () => {
  // A closed ring from five corners: the third and fourth lie at 49.003, the others at 49, and the
  // fifth repeats the first.
  const land = (west: number, east: number) => ({
    type: 'Polygon',
    coordinates: [[west, east, east, west, west].map((x, i) => [x, i === 2 || i === 3 ? 49.003 : 49])],
  })
  const land_area = { ZKOD: '1', CTVEREC: '660-1120' }
  // the new one has been given land by both of the drawn ones
  const fields = [
    { _id: 'west', polygon: land(15, 15.004), size: 7.8 },
    { _id: 'east', polygon: land(15.004, 15.01), size: 11.6 },
    { _id: 'new', polygon: land(15, 15.01), size: 5 },
    { _id: 'drawn', polygon: land(15.01, 15.014), size: 9.76 },
    { _id: 'twin', polygon: land(15.02, 15.03), size: 14 },
    { _id: 'other twin', polygon: land(15.02, 15.03), size: 10.4 },
    { _id: 'typed', size: 3 },
  ].map(field => ({ ...field, land_area }))
  const state = reactive({ showFieldDetailModal: fields[0] })
  const farm = { control: { getClickedLatLng: () => null }, fields: new Map(fields.map(field => [field._id, field])) }
  const { props } = fieldWindow({ state } as never, farm as never, {} as never, { name: ref(undefined) } as never)
  const named = fields.map(field => {
    // Replacing the field in the reactive state makes props compute anew, so one window serves all
    // the cases.
    state.showFieldDetailModal = field
    return props.value.alike.map(({ _id }) => _id)
  })
  // In the order of the fields: 'new' spans 15 to 15.01 and so covers both 'west' and 'east',
  // which merely touch each other at 15.004. 'drawn' starts at 15.01, where 'new' ends, and names
  // nobody. The twins have equal outlines and name each other; 'typed' has no outline to compare.
  expect(named).toEqual([['new'], ['new'], ['west', 'east'], [], ['other twin'], ['twin'], []])
})
