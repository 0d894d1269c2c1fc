// @vitest-environment jsdom
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, reactive, ref } from 'vue'
import { startMirror } from '../../platform/documents/browser/mirror.ts'
import { getLandBelow } from '../data/landBelow.ts'
import { getLandVersion } from '../data/landVersion.ts'
import { farmFields } from './farmFields.ts'
import { mayLieThere } from './landBelow.ts'
import type { MapScreen } from './screen.ts'
import { triangle } from './testing.ts'

/**
 * Hoisted because vi.mock factories are lifted above ordinary declarations. The ref itself is put
 * in before each test, so the factory may read it only when called.
 */
const line = vi.hoisted(() => ({ signal: undefined as unknown as { value: boolean } }))
vi.mock('../../platform/browser.ts', async original => ({
  ...(await original<object>()),
  heldUp: () => (line.signal.value ? '' : 'Čeká na signál.'),
  useSubscription: () => {},
}))

const farm = ['Lán', 'Vršek'].map((name, i) => ({ _id: name, name, size: 40, polygon: triangle(15 + i) }))

type Told = (failure: unknown, found?: unknown) => void
/**
 * Outlives a single openMap(), so a second map in the same test finds what the first one kept.
 */
const device = vi.hoisted(() => new Map<string, unknown>())
const asked = vi.hoisted(() => [] as { props: { message: string }; on: { 'close-dialog': () => void } }[])
vi.mock('../../shell/offers.ts', () => ({
  $dialog: { ConfirmationDialog: (question: (typeof asked)[number]) => void asked.push(question) },
  // Answers at once through the last argument. Without a signal the callback is never called, so
  // the question stays open instead of failing.
  cachedCall(method: string, ...given: unknown[]) {
    const found = method.endsWith('Boundaries') ? farm.map(({ _id }) => _id) : farm
    if (line.signal.value) (given.at(-1) as Told)(null, found)
  },
  ClientStorage: {
    TIME_CACHE: { getItem: async (key: string) => device.get(key) ?? null },
    setItem: (_: string, key: string, value: unknown) => void device.set(key, value),
    clearByPattern: async () => {},
  },
  subsCache: { subscribe() {} },
}))

// Emptied in place, as the mocks hold on to these very objects.
beforeEach(() => {
  startMirror()
  line.signal = ref(true)
  device.clear()
  asked.splice(0)
  vi.spyOn(getLandVersion, 'call').mockResolvedValue('1')
  vi.spyOn(getLandBelow, 'call').mockReturnValue(new Promise(() => {}) as never)
})

/** The map as a page has it that was just opened. */
function openMap(shown?: object) {
  const control = { renderFieldPolygonCropColored() {}, removeFieldPolygon() {}, useStrokeColor() {} }
  const fam = { getFieldsControl: () => control, resetBounds() {}, updateSnapablePoints() {} }
  const state = reactive({
    fieldsFetchFinished: false,
    fieldsValidIn: new Date(),
    selectedFields: [],
    showFieldDetailModal: shown ?? null,
  })
  const screen = { fam, state, onLeave() {}, isDrawing: () => true } as unknown as MapScreen
  // farmFields sets a watcher on the signal; unless its scope is stopped, it would still react
  // while later tests run.
  const page = effectScope()
  onTestFinished(() => page.stop())
  const open = (_id: string) => Object.assign(state, { showFieldDetailModal: { _id } })
  return Object.assign(
    page.run(() => farmFields(screen, open))!,
    { state },
  )
}

// Lán is found by its id and drawn anew, so 20 ha become 40. Díl's id is gone, but a point of its
// outline lies in Vršek, which is opened instead. Prodané at 18 meets no field, and without an
// outline there is no point to look for; both close the window.
test.each([
  ['goes on, and has other hectares', { _id: 'Lán', size: 20, polygon: triangle(15) }, { _id: 'Lán', size: 40 }],
  ['was joined to its neighbour', { _id: 'Díl', polygon: triangle(16) }, { _id: 'Vršek' }],
  ['has ended', { _id: 'Prodané', polygon: triangle(18) }, null],
  ['has ended, and had no outline', { _id: 'Prodané' }, null],
])('the window of a field that %s shows what is there once the map has loaded', async (_, shown, expected) => {
  const { load, state } = openMap(shown)
  await load(new Date())
  if (expected) expect(state.showFieldDetailModal).toMatchObject(expected)
  else expect(state.showFieldDetailModal).toBeNull()
})

// Vršek always adds 40 ha. In 2029 the version that ends on 2030-03-09 counts, 6 + 40 = 46; in
// June 2030 the next one does, 5 + 40 = 45.
test.each([
  ['2029-06-15', 46],
  ['2030-06-15', 45],
])('on %s the map counts %d ha, whatever was measured since', async (day, hectares) => {
  const PARCELAVERZE = [
    { PARCELAVERZEOD: '2020-01-01', PARCELAVERZEDO: '2030-03-09', VYMERA: 6 },
    { PARCELAVERZEOD: '2030-03-10', VYMERA: 5 },
  ]
  const [first] = farm.splice(0, 1, { ...farm[0]!, size: 5, parcel: { PARCELAVERZE }, can_update: true } as never)
  // The farm is shared by all tests, so the plain field has to come back.
  onTestFinished(() => void farm.splice(0, 1, first!))
  const { load, state } = openMap()
  await load(new Date(day))
  expect(state).toMatchObject({ drawnHectares: hectares })
})

test('the signal that goes while the map opens leaves the farm on it, and no land counts twice unasked', async () => {
  // A finished load of today is what puts the farm on the device.
  await openMap().load(new Date())
  vi.spyOn(getLandVersion, 'call').mockReturnValue(new Promise(() => {}) as never)
  const map = openMap()
  const loading = map.load(new Date())
  void mayLieThere(map, triangle(15))
  await flushPromises()
  // Only now may the signal go: load() looks for it when it starts, and falls back to a second
  // drawAll only if it was there then.
  line.signal.value = false
  await loading
  expect([...map.fields.keys()]).toEqual(['Lán', 'Vršek'])
  await vi.waitFor(() => expect(asked).toHaveLength(1))
})

test('nothing is stored on land of which the device knows nothing yet', async () => {
  line.signal.value = false
  const map = openMap()
  void map.load(new Date())
  // The device was emptied and no load has finished, so there are no known fields to compare with,
  // and it has to refuse rather than take the land for free.
  await expect(mayLieThere(map, triangle(15))).rejects.toMatchObject({ reason: 'map.below.unknown' })
})
