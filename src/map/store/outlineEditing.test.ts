// @vitest-environment jsdom
import { flushPromises } from '@vue/test-utils'
import type { Polygon } from 'geojson'
import { beforeEach, expect, test, vi } from 'vitest'
import { FieldsApi } from '../../fields/data/fields.ts'
import { Failure, publicSettings } from '../../platform/data.ts'
import type { FarmFields } from './farmFields.ts'
import { outlineEditing } from './outlineEditing.ts'
import type { MapScreen } from './screen.ts'

interface Question {
  on: { 'on-confirm': () => void; 'close-dialog': () => void }
}
const asked = vi.hoisted(() => [] as Question[])
vi.mock('../../shell/offers.ts', () => ({
  $dialog: { ConfirmationDialog: (question: Question) => asked.push(question) },
  clearCallCache: () => {},
}))

const land = (east: number): Polygon => ({
  type: 'Polygon',
  coordinates: [
    [
      [15, 49],
      [east, 49],
      [15, 49.01],
      [15, 49],
    ],
  ],
})
const [stored, drawn, theirs] = [land(15.01), land(15.02), land(15.03)]

/** A control of the map: whatever is asked of it does nothing, but for what a test gives it. */
const idle = (given: Record<string, unknown> = {}): unknown =>
  new Proxy(() => {}, { get: (_, name) => given[String(name)] ?? idle(), apply: () => idle() })

publicSettings.ui = { showFixedButtonItemsMaxCount: 0, areaStoreDigits: 4 }
beforeEach(() => void asked.splice(0))

async function saveSecond() {
  const sent = vi.spyOn(FieldsApi.updateFieldGeometryPath, 'call').mockReset()
  sent.mockRejectedValueOnce(
    new Failure('common.changedMeanwhile', undefined, { who: 'Petr', now: { polygon: theirs } }),
  )
  sent.mockResolvedValue(undefined as never)
  vi.spyOn(FieldsApi.getEagriLandAreaByFieldId, 'call').mockResolvedValue(undefined as never)
  const state = { editedFieldId: null as string | null, editedFieldArea: 3 }
  const editor = idle({ getEditedPolygon: () => drawn })
  const fam = idle({ getFieldEditControl: () => editor })
  const screen = { fam, state, library: {}, openPanel() {}, onLeave() {} } as unknown as MapScreen
  const refresh = vi.fn(async () => undefined)
  const fields = new Map([['lan', { _id: 'lan', polygon: stored }]])
  const farm = { fields, refresh, draw() {}, focus() {} } as unknown as FarmFields
  const editing = outlineEditing(screen, farm)
  await editing.start('lan')
  expect(await editing.save()).toBe(false)
  expect(state.editedFieldId).toBe('lan') // what was drawn stays until somebody has chosen
  return { state, sent, refresh, question: asked[0]!.on }
}

test('of two outlines of one field the second may insist on his own', async () => {
  const { state, sent, question } = await saveSecond()
  question['on-confirm']()
  question['close-dialog']()
  await flushPromises()
  expect(sent.mock.calls.map(([{ polygon, before }]) => [polygon, before])).toEqual([
    [drawn, { polygon: stored }],
    [drawn, { polygon: theirs }],
  ])
  expect(state.editedFieldId).toBeNull()
})

test('or take that of his colleague', async () => {
  const { state, sent, refresh, question } = await saveSecond()
  question['close-dialog']()
  await flushPromises()
  expect(sent).toHaveBeenCalledOnce()
  expect(refresh).toHaveBeenCalledWith('lan')
  expect(state.editedFieldId).toBeNull()
})
