// @vitest-environment jsdom
import { flushPromises } from '@vue/test-utils'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, reactive } from 'vue'
import { FieldsApi } from '../../fields/data/fields.ts'
import { Failure } from '../../platform/data.ts'
import { getLandBelow } from '../data/landBelow.ts'
import { drawing } from './drawing.ts'
import type { FarmFields } from './farmFields.ts'
import { resumeDrawings } from './leftDrawings.ts'
import type { FieldOnMap, MapScreen } from './screen.ts'
import { storeOutline } from './storeOutline.ts'
import { triangle } from './testing.ts'

/**
 * What a dialog was opened with. Tests answer a question by calling its handlers themselves.
 */
interface Question {
  props: { title: string }
  on: { 'on-confirm': () => void; 'close-dialog': () => void }
}
/**
 * Vitest moves vi.mock above the imports, so whatever the factories use has to be created by
 * vi.hoisted.
 */
const asked = vi.hoisted(() => [] as Question[])
vi.mock('../../shell/offers.ts', () => ({
  $dialog: {
    ConfirmationDialog(question: Question) {
      asked.push(question)
      return () => void asked.splice(asked.indexOf(question), 1)
    },
  },
  clearCallCache: () => {},
}))

/**
 * Tells whether a call that was called off was carried out after all; the answer is no unless a
 * test sets another.
 */
const standsAfterAll = vi.hoisted(() => vi.fn(async (_: unknown) => false))
vi.mock('../../platform/link/browser/waiting.ts', async original => ({
  ...(await original<object>()),
  standsAfterAll,
}))

vi.mock('../../platform/areas/browser/router.ts', async original => ({
  ...(await original<object>()),
  currentRoute: () => ({ path: '/mapa' }),
}))

const polygon = triangle()
const refused = new Failure(501, 'Hranice se kříží.')

/**
 * Starts a drawing on a mocked map that already holds one closed shape, so each test begins with
 * something to save or to lose.
 */
function draw() {
  const overlay = { setOptions: vi.fn(), addListener() {}, getPath: () => ({ addListener() {}, getArray: () => [] }) }
  const pencil = {
    drawnObjects: [{ type: 'polygon', overlay }],
    getDrawnObjects: () => pencil.drawnObjects,
    // It has to be a getter, because the list is replaced on removal and changed by the tests.
    get holdsWork() {
      return pencil.drawnObjects.length > 0
    },
    removeAllDrawingManagerObjects: () => void (pencil.drawnObjects = []),
    putPolygon: vi.fn(() => (pencil.drawnObjects.push({ type: 'polygon', overlay }), overlay)),
    corners: [] as object[],
    complete: () => true,
    enableDrawing: vi.fn(),
    disableDrawing: vi.fn(),
  }
  const fam = {
    getDrawingControl: () => pencil,
    getMeasurementsControl: () => ({ disableDrawing() {} }),
    removeObjects() {},
    fitBounds() {},
  }
  const state = reactive({ creationField: false, creationFieldName: '' })
  const isDrawing = () => state.creationField
  const library = {
    // Every shape reads as the same triangle, so two shapes in one drawing lie on each other.
    orv_getGeoJson: () => polygon,
    maps: {
      LatLngBounds: class {
        extend() {}
        isEmpty = () => false
      },
    },
  }
  const screen = { fam, state, library, isDrawing, isOpen: () => true, openPanel() {}, onLeave() {} }
  const refresh = vi.fn(async () => undefined)
  const drawn = drawing(screen as unknown as MapScreen, { refresh } as unknown as FarmFields)
  // The spy sits on the shared FieldsApi, so calls and answers left by an earlier test are dropped
  // first.
  const sent = vi.spyOn(FieldsApi.createDrawnField, 'call').mockReset()
  drawn.start()
  return { state, pencil, sent, refresh, overlay, drawn }
}
const below = vi.spyOn(getLandBelow, 'call')
beforeEach(() => {
  // Emptied in place, since the mocked dialog holds this very array.
  asked.splice(0)
  below.mockResolvedValue([])
  standsAfterAll.mockResolvedValue(false)
})

/** A page that is open until the test ends. */
function openPage(map: object) {
  // Watchers that are set up within the scope end with it, so the page of one test does not act in
  // the next.
  const page = effectScope()
  page.run(() => resumeDrawings(map as never))
  onTestFinished(() => page.stop())
}

test('a field that is stored is not refused because it could not be read again', async () => {
  const { state, sent, refresh, drawn } = draw()
  sent.mockResolvedValue({ _id: 'novy' } as never)
  // Storing succeeds and only the reading afterwards fails. A false from save() would invite him
  // to store the same field twice.
  refresh.mockRejectedValue(new Error('no answer'))
  expect(await drawn.save('Lán')).toBe(true)
  expect(state.creationField).toBe(false)
})

test('what is refused stays drawn, and can be changed again', async () => {
  const { state, pencil, sent, overlay, drawn } = draw()
  sent.mockRejectedValue(refused)
  const saving = drawn.save('Lán')
  // The outline is locked before save() first waits, which is why this is checked before the
  // promise is awaited.
  expect(overlay.setOptions).toHaveBeenLastCalledWith({ editable: false })
  expect(await saving).toBe(false)
  expect(overlay.setOptions).toHaveBeenLastCalledWith({ editable: true })
  // The drawing is still on the map, so there is nothing to offer again and no question is asked.
  expect([state.creationField, pencil.drawnObjects.length, asked.length]).toEqual([true, 1, 0])
})

test('what is refused after it was left is offered again with its name', async () => {
  const { state, pencil, sent, drawn } = draw()
  sent.mockRejectedValueOnce(refused)
  const saving = drawn.save('Lán')
  // The panel is left while the call is under way, so the refusal finds no drawing on the map and
  // has to become a question.
  drawn.leave()
  expect(await saving).toBe(false)
  expect(asked).toHaveLength(1)
  openPage({ screen: { state }, drawing: drawn })
  asked[0]!.on['on-confirm']()
  await flushPromises()
  expect(state).toMatchObject({ creationField: true, creationFieldName: 'Lán' })
  expect(pencil.putPolygon).toHaveBeenCalledOnce()
  // Saving again sends the same name and outline, which shows that neither was lost on the way.
  sent.mockResolvedValue({ _id: 'novy' } as never)
  expect(await drawn.save('Lán')).toBe(true)
  expect(sent.mock.lastCall![0]).toMatchObject({ name: 'Lán', polygon })
})

test.each(['left', 'on the map', 'on the map again'])(
  'what was called off too late is not called unsaved once the server says that it stands: %s',
  async place => {
    const { state, sent, pencil, drawn } = draw()
    // A call that was called off may still have reached the server, so this failure does not
    // settle whether the field is stored.
    sent.mockRejectedValueOnce(new Failure('link.cancelled', 'shell.connection.cancelling'))
    let tell = (_: boolean) => {}
    // The promise stays open until the test calls tell(), so the server's word can come at a
    // chosen moment.
    standsAfterAll.mockReturnValue(new Promise(resolve => (tell = resolve)))
    const saving = drawn.save('Lán')
    if (place !== 'on the map') drawn.leave()
    await saving
    // Only a drawing that was left is offered again; one that is still on the map needs no
    // question.
    expect(asked).toHaveLength(place === 'on the map' ? 0 : 1)
    if (place === 'on the map again') {
      openPage({ screen: { state }, drawing: drawn })
      asked[0]!.on['on-confirm']()
      // Closing is reported after a yes as well, and must not undo it.
      asked.pop()!.on['close-dialog']()
      await flushPromises()
      expect(state.creationField).toBe(true)
    }
    tell(true)
    await flushPromises()
    // From all three places the end is the same: no question, no shape and no drawing in progress.
    expect([asked.length, pencil.drawnObjects.length, state.creationField]).toEqual([0, 0, false])
  },
)

test.each(['on-confirm', 'close-dialog'] as const)(
  'a field that turns out to stand while its land is asked about is stored once, whatever the answer: %s',
  async answer => {
    const { state, sent, drawn } = draw()
    sent.mockRejectedValueOnce(new Failure('link.cancelled', 'shell.connection.cancelling'))
    let tell = (_: boolean) => {}
    standsAfterAll.mockReturnValue(new Promise(resolve => (tell = resolve)))
    await drawn.save('Lán')
    // The second save starts while the fate of the first is still open. It waits at a question
    // when the news comes that the first one stands.
    const again = drawn.save('Lán')
    await vi.waitUntil(() => asked.length)
    tell(true)
    await flushPromises()
    // The handlers are taken out beforehand, so that closing can still be reported if the answer
    // removes the question.
    const { on } = asked[0]!
    on[answer]()
    on['close-dialog']()
    await again
    // Even a yes must not send the field a second time.
    expect([sent.mock.calls.length, state.creationField]).toEqual([1, false])
  },
)

test('what is left before it was saved is not thrown away without a question', async () => {
  const { state, pencil, drawn, overlay } = draw()
  // With two shapes, the count at the end shows that both come back.
  pencil.drawnObjects.push({ type: 'polygon', overlay })
  state.creationFieldName = 'Lán'
  drawn.leave()
  drawn.leave() // the panel and the page both close
  await flushPromises()
  // Leaving twice asks once, because the first call has already taken the drawing off the map.
  expect([state.creationField, pencil.drawnObjects.length, asked.length]).toEqual([false, 0, 1])
  openPage({ screen: { state }, drawing: drawn })
  asked[0]!.on['on-confirm']()
  await flushPromises()
  expect(state).toMatchObject({ creationField: true, creationFieldName: 'Lán' })
  expect(pencil.putPolygon).toHaveBeenCalledTimes(2)
})

test('two corners and a typed name are something too', async () => {
  const { state, pencil, drawn } = draw()
  const corners = [
    { lat: 49, lng: 15 },
    { lat: 49, lng: 15.01 },
  ]
  // There is no closed shape here, only the beginning of one.
  Object.assign(pencil, { drawnObjects: [], corners })
  state.creationFieldName = 'Lán'
  drawn.leave()
  await flushPromises()
  expect(asked).toHaveLength(1)
  // Cleared first, so that the corners found at the end can only come from the resumed drawing.
  pencil.corners = []
  openPage({ screen: { state }, drawing: drawn })
  asked[0]!.on['on-confirm']()
  await flushPromises()
  expect([state.creationFieldName, pencil.corners]).toEqual(['Lán', corners])
})

test('a drawing that comes back never becomes a part of what is drawn by then', async () => {
  const { state, pencil, drawn } = draw()
  const resume = () => drawn.resume({ name: 'Lán', land: polygon, field: { _id: 'lan' } as FieldOnMap })
  state.creationFieldName = 'Vršek'
  resume()
  await flushPromises()
  // The map is taken by Vršek, so nothing of Lán is put on it, and no question interrupts the
  // work.
  expect([state.creationFieldName, pencil.putPolygon.mock.calls.length, asked.length]).toEqual(['Vršek', 0, 0])
  drawn.leave()
  await flushPromises()
  // Now both wait to be taken up: the drawing just left and the one that found the map taken.
  expect(asked.map(({ props }) => props.title).sort()).toHaveLength(2)
  resume()
  // On an empty map the drawing returns at once, together with the field whose outline it is to
  // be.
  expect(state).toMatchObject({ creationFieldName: 'Lán', outlinedField: { _id: 'lan' } })
  // another field's outline is asked for
  drawn.start()
  // A new start takes over neither the name nor the shapes of the resumed drawing.
  expect([state.creationFieldName, pencil.drawnObjects.length]).toEqual(['', 0])
})

test.each(['on-confirm', 'close-dialog'] as const)(
  'a field on another one is stored if he wants it: %s',
  async answer => {
    const { pencil, sent, drawn } = draw()
    below.mockResolvedValue([{ name: 'Za humny', hectares: 1.25 }])
    sent.mockResolvedValue({ _id: 'novy' } as never)
    const saving = drawn.save('Lán')
    await flushPromises()
    // Nothing may be sent before the question about the land below is answered.
    expect(sent).not.toHaveBeenCalled()
    asked[0]!.on[answer]()
    const wanted = answer === 'on-confirm'
    // A yes stores the field and clears the map; a no sends nothing and keeps the shape.
    expect([await saving, sent.mock.calls.length, pencil.drawnObjects.length]).toEqual(
      wanted ? [true, 1, 0] : [false, 0, 1],
    )
  },
)

test('whoever draws the outline that a field lacks says that there was none, so that a second one is told', async () => {
  vi.spyOn(getLandBelow, 'call').mockResolvedValue([])
  const sent = vi.spyOn(FieldsApi.updateFieldGeometryPath, 'call').mockResolvedValue(undefined)
  const field = { _id: 'f', size: 1, valid_from: new Date(2020, 0, 1) } as FieldOnMap
  await storeOutline({} as FarmFields, { field, polygon, size: 1, before: undefined })
  // JSON drops undefined but keeps null, so the round trip shows whether the missing outline is
  // really stated in what is sent.
  expect(JSON.parse(JSON.stringify(sent.mock.lastCall![0]))).toMatchObject({ before: { polygon: null } })
})

test.each([
  ['on-confirm', 2],
  ['close-dialog', 1],
] as const)('of two who draw the same missing outline the second chooses: %s', async (answer, times) => {
  const { state, drawn } = draw()
  Object.assign(state, { outlinedField: { _id: 'f', size: 1, valid_from: new Date(2020, 0, 1) } })
  // The reversed ring covers the same land but is unequal to the drawn one, so the check at the
  // end can tell whose outline was sent.
  const first = { ...polygon, coordinates: [[...polygon.coordinates[0]!].reverse()] }
  const meanwhile = { who: 'Jana', now: { polygon: first } }
  const sent = vi.spyOn(FieldsApi.updateFieldGeometryPath, 'call').mockReset().mockResolvedValue(undefined)
  // Only the first call is refused; a repeated one succeeds.
  sent.mockRejectedValueOnce(new Failure('common.changedMeanwhile', 'common.changedMeanwhile', meanwhile))
  const saving = drawn.save()
  await flushPromises()
  asked[0]!.on[answer]()
  asked[0]!.on['close-dialog']()
  // Either choice settles the matter: a yes sends the outline again, a no leaves the colleague's,
  // and both end the drawing with true.
  expect([await saving, sent.mock.calls.length, state.creationField]).toEqual([true, times, false])
  // The repeated call names the colleague's outline as the one it replaces, where the first said
  // that there was none.
  expect(sent.mock.lastCall![0].before).toEqual({ polygon: times === 2 ? first : null })
})

test('fields that are drawn in one go can be told apart', async () => {
  const { pencil, sent, drawn, overlay } = draw()
  pencil.drawnObjects.push({ type: 'polygon', overlay: { ...overlay } })
  sent.mockResolvedValue({ _id: 'novy' } as never)
  const saving = drawn.save('Lán')
  await flushPromises()
  // the second lies on the first
  asked[0]!.on['on-confirm']()
  await saving
  // A single shape is stored under the name as typed, as the tests above show; several are
  // numbered from 1.
  expect(sent.mock.calls.map(([{ name }]) => name)).toEqual(['Lán 1', 'Lán 2'])
})
