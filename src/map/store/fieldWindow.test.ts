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
