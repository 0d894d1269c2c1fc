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
  const farm = { control: { getClickedLatLng: () => null } }
  const { props } = fieldWindow({ state } as never, farm as never, {} as never, { name: ref(undefined) } as never)
  expect('onPolygonEdit' in props.value).toBe(isOffered)
})

test('fields that have the very same outline are named, as one of them hides the others', () => {
  const land = (north: number) => ({ type: 'Polygon', coordinates: [[[15, 49], [15.01, 49], [15, north], [15, 49]]] }) // prettier-ignore
  const fields = [land(49.01), land(49.01), land(49.02), undefined].map((polygon, i) => ({ _id: `${i}`, polygon }))
  const state = reactive({ showFieldDetailModal: fields[0] })
  const farm = { control: { getClickedLatLng: () => null }, fields: new Map(fields.map(field => [field._id, field])) }
  const { props } = fieldWindow({ state } as never, farm as never, {} as never, { name: ref(undefined) } as never)
  expect(props.value.alike.map(({ _id }) => _id)).toEqual(['1'])
  state.showFieldDetailModal = fields[3]
  expect(props.value.alike).toEqual([])
})
