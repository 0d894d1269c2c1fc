// @vitest-environment jsdom
import { flushPromises } from '@vue/test-utils'
import type { Polygon } from 'geojson'
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { FieldsApi } from '../../fields/data/fields.ts'
import { storedHectares } from '../../fields/data/outlineCheck.ts'
import { session } from '../../platform/browser.ts'
import { Failure, publicSettings } from '../../platform/data.ts'
import { effectScope, reactive } from 'vue'
import { getLandBelow } from '../data/landBelow.ts'
import type { FarmFields } from './farmFields.ts'
import { resumeDrawings } from './leftDrawings.ts'
import { outlineEditing } from './outlineEditing.ts'
import type { MapScreen } from './screen.ts'
import { triangle } from './testing.ts'

/**
 * The two answers of the confirmation dialog. Tests call these handlers themselves instead of
 * clicking.
 */
interface Question {
  on: { 'on-confirm': () => void; 'close-dialog': () => void }
}
/**
 * Hoisted because vi.mock is moved above the other statements, and its factory needs this list.
 */
const asked = vi.hoisted(() => [] as Question[])
vi.mock('../../shell/offers.ts', () => ({
  $dialog: { ConfirmationDialog: (question: Question) => asked.push(question) },
  clearCallCache: () => {},
}))

/**
 * One object that currentRoute keeps returning, so a test changes the route by setting or deleting
 * its layer.
 */
const query = vi.hoisted((): { layer?: string } => ({}))
vi.mock('../../platform/areas/browser/router.ts', async original => ({
  ...(await original<object>()),
  currentRoute: () => ({ path: '/mapa', query }),
}))

/**
 * Three outlines that differ in one number, so a test can tell which was sent: the one the field
 * has, the one in the editor and the one a colleague saved.
 */
const [stored, drawn, theirs] = [triangle(15, 15.01), triangle(15, 15.02), triangle(15, 15.03)]

/** A control of the map: whatever is asked of it does nothing, but for what a test gives it. */
const idle = (given: Record<string, unknown> = {}): unknown =>
  new Proxy(() => {}, { get: (_, name) => given[String(name)] ?? idle(), apply: () => idle() })

publicSettings.ui = { showFixedButtonItemsMaxCount: 0, areaStoreDigits: 4 }
const below = vi.spyOn(getLandBelow, 'call')
beforeEach(() => {
  // Emptied in place, since the mocked dialog pushes into this same array.
  asked.splice(0)
  // By default nothing lies below an outline, so saving asks no question unless a test changes
  // this.
  below.mockReset().mockResolvedValue([])
})

/**
 * Shared by the tests because they read its arguments: the third is the callback that reports a
 * change in the editor, the fourth the outline with which editing resumes.
 */
const editField = vi.fn()
const removeBlocks = vi.fn()
function editFields({ size, parts }: { size?: number; parts?: Polygon[] } = {}) {
  // The spies sit on shared API objects, so calls and answers left by an earlier test are reset
  // here.
  const sent = vi.spyOn(FieldsApi.updateFieldGeometryPath, 'call').mockReset()
  sent.mockResolvedValue(undefined as never)
  vi.spyOn(FieldsApi.getEagriLandAreaByFieldId, 'call').mockResolvedValue(undefined as never)
  const state = reactive({ editedFieldId: null as string | null, editedFieldArea: 3, editedFieldSteps: 0 })
  const isDrawing = () => !!state.editedFieldId
  // The editor reads the outline through this holder; assigning to now is how a test draws.
  const outline = { now: drawn }
  const getPaths = () => outline.now.coordinates
  const getNewPolygons = () => parts
  const drawing = { getEditedPolygon: () => outline.now, getPaths, getNewPolygons }
  const editor = idle({ ...drawing, editField: editField.mockReset() })
  const blocks = idle({ removeAllEagriLandAreaBackgrounds: removeBlocks.mockReset() })
  const fam = idle({ getFieldEditControl: () => editor, getLandAreaControl: () => blocks })
  const library = { orv_getArea: () => 3 }
  const screen = { fam, state, library, isDrawing, openPanel() {}, onLeave() {}, isOpen: () => true }
  const refresh = vi.fn(async () => undefined)
  // Both fields have the same stored outline and size, so in the tests with two fields the id
  // tells them apart.
  const fields = new Map(['lan', 'vrsek'].map(_id => [_id, { _id, name: _id, polygon: stored, size }]))
  const farm = { fields, refresh, draw() {}, focus() {} } as unknown as FarmFields
  return { state, sent, refresh, outline, editing: outlineEditing(screen as unknown as MapScreen, farm) }
}
/**
 * The refusal carries the colleague's outline, which a second attempt then has to name as the
 * state before it.
 */
const changedByPetr = () => new Failure('common.changedMeanwhile', undefined, { who: 'Petr', now: { polygon: theirs } })

/** A page that is open until the test ends. */
function openPage(map: object) {
  // Effects created while the drawings are resumed belong to this scope; stopping it keeps them
  // from reacting to later tests.
  const page = effectScope()
  page.run(() => resumeDrawings(map as never))
  onTestFinished(() => page.stop())
}

async function saveSecond() {
  const { editing, ...all } = editFields()
  // Only the first attempt is refused; a second gets the normal answer set up in editFields.
  all.sent.mockRejectedValueOnce(changedByPetr())
  await editing.start('lan')
  expect(await editing.save()).toBe(false)
  expect(all.state.editedFieldId).toBe('lan') // what was drawn stays until somebody has chosen
  return { ...all, question: asked[0]!.on }
}

test('borders of blocks make way for an outline, unless somebody was sent to draw it along them', async () => {
  const { editing } = editFields()
  // The route is shared by the tests, so the layer is taken away even when an expectation fails.
  onTestFinished(() => void delete query.layer)
  query.layer = 'LPIS_OWN_LAND_AREAS'
  await editing.start('lan')
  expect(removeBlocks).not.toHaveBeenCalled()
  delete query.layer
  await editing.start('lan')
  // The count covers both starts, so the single call belongs to the one without a layer.
  expect(removeBlocks).toHaveBeenCalledOnce()
})

test('of two outlines of one field the second may insist on his own', async () => {
  const { state, sent, question } = await saveSecond()
  question['on-confirm']()
  // Closing after the confirmation must not count as a second, opposite answer: the expectations
  // below still want his own outline to be sent.
  question['close-dialog']()
  await flushPromises()
  // Both attempts send the same drawing. Only the state before it changes, from the stored outline
  // to the colleague's, which shows that he insists with knowledge of the other change.
  expect(sent.mock.calls.map(([{ polygon, before }]) => [polygon, before])).toEqual([
    [drawn, { polygon: stored }],
    [drawn, { polygon: theirs }],
  ])
  expect(below).toHaveBeenCalledOnce() // what he has answered for this outline holds
  expect(state.editedFieldId).toBeNull()
})

test('or take that of his colleague', async () => {
  const { state, sent, refresh, question } = await saveSecond()
  // Closing alone means giving way: nothing more is sent, and the field is read again.
  question['close-dialog']()
  await flushPromises()
  expect(sent).toHaveBeenCalledOnce()
  expect(refresh).toHaveBeenCalledWith('lan')
  expect(state.editedFieldId).toBeNull()
})

// The last value of each row is the number of questions expected after leaving.
test.each([
  ['nothing', undefined, 0],
  ['a moved corner', theirs, 1],
])('whoever leaves an outline after he has changed %s is asked at most once', async (_, moved, questions) => {
  const { state, sent, outline, editing } = editFields()
  await editing.start('lan')
  if (moved) {
    // Changing the holder alone goes unnoticed; the callback on the next line reports the change
    // to the editing.
    outline.now = moved
    ;(editField.mock.lastCall![2] as (polygon: unknown) => void)({})
  }
  editing.leave()
  await flushPromises()
  expect([state.editedFieldId, asked.length]).toEqual([null, questions])
  if (!moved) return
  // The page has to be open before the question is confirmed, as the way back to the drawing is
  // taken there.
  openPage({ screen: { state }, editing })
  asked[0]!.on['on-confirm']()
  await flushPromises()
  expect(editField.mock.lastCall![3]).toEqual(moved)
  await editing.save()
  // The resumed drawing is still compared with the outline from which it began, so a colleague's
  // change in between could be noticed.
  expect(sent.mock.lastCall![0]).toMatchObject({ _id: 'lan', polygon: moved, before: { polygon: stored } })
})

test('an outline over other fields is stored only if he wants that', async () => {
  const { sent, editing } = editFields()
  below.mockResolvedValue([{ name: 'Za humny', hectares: 1.25 }])
  await editing.start('lan')
  // Not awaited yet, because saving waits for the answer to its question; waiting here would block
  // the test for good.
  const saving = editing.save()
  await flushPromises()
  expect(below).toHaveBeenLastCalledWith(drawn, { field_id: 'lan' })
  asked[0]!.on['close-dialog']()
  expect([await saving, sent.mock.calls.length]).toEqual([false, 0])
})

test('an outline that crosses itself is refused before anything is asked about its wrong hectares', async () => {
  const { sent, outline, editing } = editFields()
  // The first and third edges are the two diagonals of a small square and cross in its middle, at
  // 15.005 and 49.005.
  const crossing = [[15, 49], [15.01, 49.01], [15.01, 49], [15, 49.01], [15, 49]] // prettier-ignore
  outline.now = { type: 'Polygon', coordinates: [crossing] }
  await editing.start('lan')
  // Zero calls of each kind show that the refusal comes before the land below is looked up and
  // before any dialog.
  expect([await editing.save(), sent.mock.calls.length, below.mock.calls.length, asked.length]).toEqual([
    false,
    0,
    0,
    0,
  ])
  expect(session.get('snackbartext')).toBe('common.outline.crossing')
})

test('the question before a division tells as many hectares as the parts will have', async () => {
  // made in the list of its block, whose outline it has
  const half = storedHectares(stored) / 2
  // The field's size is half of what its outline measures, and the one part covers the whole
  // outline. The part must therefore be reported with half of its measured hectares.
  const { editing } = editFields({ size: half, parts: [stored] })
  await editing.start('lan')
  expect(editing.partSizes()).toEqual([expect.closeTo(half, 3)])
})

test('a line between fields that were made in the list of their block is their border', async () => {
  const half = storedHectares(stored) / 2
  const { editing } = editFields({ size: half, parts: [triangle(15, 15.005), triangle(15, 15.006)] })
  const divided = vi.spyOn(FieldsApi.createNewFieldsFromPolygons, 'call')
  // The refusal makes divide return false; what counts here is that the border call was tried and
  // the call for new fields was not.
  const bordered = vi.spyOn(FieldsApi.drawBorder, 'call').mockRejectedValue(changedByPetr())
  await editing.start('lan')
  expect(editing.drawnBeside().map(({ field }) => field._id)).toEqual(expect.arrayContaining(['lan', 'vrsek']))
  expect(await editing.divide()).toBe(false)
  expect([bordered.mock.calls.length, divided.mock.calls.length]).toEqual([1, 0])
})

test('a changed outline is saved before it is divided, as the server knows only the stored one', async () => {
  const { state, outline, editing } = editFields()
  // The state starts without these flags, so the match below holds only if the editing has set
  // them to false.
  const cuts = { confirmFieldEditAction: false, confirmFieldEditShapeAction: false }
  await editing.start('lan')
  outline.now = theirs
  ;(editField.mock.lastCall![2] as (polygon: unknown) => void)({})
  editing.cutByLine()
  editing.cutStrip()
  expect(state).toMatchObject(cuts)
  expect(session.get('snackbartext')).toBe('map.edit.saveFirst')
})

test('whoever removes a corner is told, as a finger may only have rested on it', async () => {
  const { state, outline, editing } = editFields()
  const corners = drawn.coordinates[0]!
  // Editing starts with one corner more than drawn has; going back to drawn then looks like the
  // removal of that corner.
  outline.now = { type: 'Polygon', coordinates: [[...corners.slice(0, 3), [15.001, 49.005], corners[0]!]] }
  await editing.start('lan')
  outline.now = drawn
  ;(editField.mock.lastCall![2] as (polygon: unknown) => void)({})
  expect(state).toMatchObject({ isCornerRemoved: true })
})

/** An answer that a test gives when it likes. */
function lateAnswer() {
  // The promise below fills in both functions as it is constructed, so they are ready when this
  // object is returned.
  const answer = { resolve() {}, reject(_: Failure) {} }
  const promise = new Promise<never>((resolve, reject) => {
    Object.assign(answer, { resolve, reject })
  })
  return { promise, answer }
}

describe('an answer that comes late', () => {
  async function saveAndGoOn(next: string) {
    const all = editFields()
    const { promise, answer } = lateAnswer()
    all.sent.mockReturnValueOnce(promise)
    await all.editing.start('lan')
    // The save is left hanging on the late answer while the editor is closed and opened again.
    const saving = all.editing.save()
    all.editing.leave()
    await all.editing.start(next)
    return { ...all, answer, saving }
  }

  // The second case reopens the very field that is being saved, where comparing ids would not
  // reveal that the editing is a new one.
  test.each(['vrsek', 'lan'])('leaves the editing of %s that has begun since', async next => {
    const { state, editing, answer, saving, sent } = await saveAndGoOn(next)
    answer.resolve()
    expect(await saving).toBe(true)
    expect(state.editedFieldId).toBe(next)
    // his own outline is no colleague's
    await editing.save()
    // The first save made drawn the stored outline of "lan", so the next one must build on it. For
    // "vrsek" nothing has been saved, so its stored outline still applies.
    expect(sent.mock.calls[1]![0]).toMatchObject({ _id: next, before: { polygon: next === 'lan' ? drawn : stored } })
  })

  test('of a colleague’s change asks about the field that was saved', async () => {
    const { state, outline, answer, saving, sent } = await saveAndGoOn('vrsek')
    // The editor now shows something else, so the repeated save proves that the outline was kept
    // from the time of the first.
    outline.now = triangle(15, 15.04)
    answer.reject(changedByPetr())
    await saving
    asked[0]!.on['on-confirm']()
    asked[0]!.on['close-dialog']()
    await flushPromises()
    expect(sent.mock.calls[1]![0]).toMatchObject({ _id: 'lan', polygon: drawn, before: { polygon: theirs } })
    expect(state.editedFieldId).toBe('vrsek')
  })

  test('of a refusal names its field, and leads back to what was drawn', async () => {
    const { state, outline, sent, editing, answer, saving } = await saveAndGoOn('vrsek')
    const told = vi.spyOn(session, 'set')
    answer.reject(new Failure(501, 'Hranice se kříží.'))
    expect(await saving).toBe(false)
    expect(state.editedFieldId).toBe('vrsek')
    expect(told).toHaveBeenCalledWith('snackbartext', expect.stringContaining('map.left.later'))
    expect(asked).toEqual([]) // nobody is disturbed while he draws

    // With the second field left, the question that was held back may appear.
    editing.leave()
    await flushPromises()
    expect(asked).toHaveLength(1)
    // Another outline in the editor makes sure that the one handed over on return comes from what
    // was kept.
    outline.now = triangle(15, 15.04)
    openPage({ screen: { state }, editing })
    asked[0]!.on['on-confirm']()
    await flushPromises()
    expect(state.editedFieldId).toBe('lan')
    expect(editField.mock.lastCall?.[3]).toEqual(drawn)
    // The fake editor does not take over the outline it is given, so the test sets it by hand
    // before saving.
    outline.now = drawn
    await editing.save()
    expect(sent.mock.lastCall![0]).toMatchObject({ _id: 'lan', polygon: drawn, before: { polygon: stored } })
  })

  test('keeps the corners that were moved meanwhile', async () => {
    const { state, sent, outline, editing } = editFields()
    const { promise, answer } = lateAnswer()
    sent.mockReturnValueOnce(promise)
    await editing.start('lan')
    const saving = editing.save()
    // Moved after the save was sent but before its answer, so the answer covers an older outline
    // and the editing must stay open. The second save, with nothing moved meanwhile, closes it.
    outline.now = triangle(15, 15.04)
    answer.resolve()
    await saving
    expect(state.editedFieldId).toBe('lan')
    await editing.save()
    expect(state.editedFieldId).toBeNull()
  })
})
