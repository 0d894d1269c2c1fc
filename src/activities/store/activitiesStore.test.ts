import { beforeEach, expect, test, vi } from 'vitest'
import { startMirror } from '../../platform/documents/browser/mirror.ts'
import { type ChangedMeanwhile, Failure } from '../../platform/data.ts'
import { meantOfPlan } from '../data/meantOfPlan.ts'
import { unchangedByOthers } from '../data/unchangedByOthers.ts'
import type { Activity } from '../data/activityRecords.ts'
import type { ActivityEdits } from '../data/saving.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { type Caller, setCallerSource } from '../../platform/rights/caller.ts'
import { act, commit, getterOf, stateOf } from '../../platform/store/browser/modules.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import activitiesStore from './activitiesStore.ts'
import { began } from './edits.ts'
import { ActivityHelpers } from './feeding.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'
import { withField, type WorkingCopy } from './workingCopy.ts'

const [feedback, cancel, waitingChanges, mendedReason, answered] = vi.hoisted(() => [
  vi.fn(),
  vi.fn(),
  vi.fn(() => [] as object[]),
  vi.fn<() => string | undefined>(),
  { value: 'on-confirm' },
])
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/modules.ts')),
  ...(await import('../../platform/forms/browser/latestAnswer.ts')),
  cancel,
  waitingChanges,
  ...(await import('../../platform/forms/browser/takeAlong.ts')),
  correct: () => false,
  mendedReason,
  isRemembering: () => false,
  recall: async () => undefined,
  failureText: (failure: Error) => failure.message,
  userId: () => 'jana',
}))
vi.stubGlobal('document', Object.assign(new EventTarget(), { hidden: false }))
vi.mock('../../widgets/offers.ts', () => ({ feedback }))
vi.mock('../../shell/offers.ts', () => ({
  subsCache: { subscribe: vi.fn() },
  $dialog: { ConfirmationDialog: ({ on }: { on: Record<string, () => void> }) => on[answered.value]!() },
}))

const jana = { _id: 'jana', companyId: 'farma', roles: { farma: ['activities.edit'] } }
setCallerSource(
  () => ({ userId: 'jana', user: jana }) as unknown as Caller,
  () => jana,
)

const state = () => stateOf('activitiesStore')
const at = (day: number, hour: number) => new Date(2026, 4, day, hour)
const write = (values: WorkingCopy) => commit('activitiesStore/setActivity', { ...state().activity, ...values })

/** What the server says to a method; a function gets the arguments, and a missing answer is nothing. */
let answers: Record<string, unknown>
let calls: [name: string, argument: never][]
const callsOf = (name: string) => calls.flatMap(([called, argument]) => (called === name ? [argument] : []))
/** Without the whole record that goes with them. */
const editsSent = () =>
  callsOf('Kelmora_Activities_SubmitActivity').map(argument => {
    const { opened: _, ...edits } = argument as ActivityEdits
    return edits
  })
beforeEach(() => {
  startMirror()
  freshStores({ activitiesStore })
  answers = {
    Orvana_Activities_GetCropsOfFields: {},
    Orvana_Reports_GetCropsFertilizersReport: [],
    Orvana_Activities_GetActivityTypesOptions: [],
    Kelmora_Activities_SubmitActivity: { _id: 'a' },
  }
  calls = []
  feedback.mockClear()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  setRoad(async ({ name }, given) => {
    calls.push([name, given[0] as never])
    const answer = answers[name]
    return typeof answer === 'function' ? (answer as (...given: unknown[]) => unknown)(...given) : answer
  })
})
const refuse = (code: string | number) => () => {
  throw new Failure(code, 'no')
}

test('every name of a mutation but the unused one changes something', () => {
  const names = Object.values(type).filter(name => name !== type.SET_SEARCH_INPUT_DIALOG)
  expect(names).toHaveLength(65)
  expect(Object.keys(activitiesStore.mutations!).sort()).toEqual([...names].sort())
})

test('hectares and prices are added up from what was typed', () => {
  write({ land_areas: [{ covered_area: '1,23456' }, { covered_area: 2 }, {}], price: 1000 })
  expect(getterOf('activitiesStore/coveredAreaSum')).toBeCloseTo(3.2346, 6)
  expect(getterOf('activitiesStore/activitySumPrice')).toBeCloseTo(1210)
  write({ price: null })
  expect(getterOf('activitiesStore/activitySumPrice')).toBe(0)
})

test('a selection keeps its order, and that a record is closed', () => {
  commit('activitiesStore/setSelected', [['a', false]])
  commit('activitiesStore/setSelected', [
    ['b', true],
    ['a', true],
  ])
  commit('activitiesStore/setSelected', [['a', false]])
  expect(state().selected).toEqual(['a', 'b'])
  expect(getterOf('activitiesStore/selectedClosed')).toBe(true)
  commit('activitiesStore/deleteSelected', [['a', false]])
  expect([state().selected, state().closed]).toEqual([['b'], { b: true }])
  commit('activitiesStore/setAllSelected', ['b', 'c'])
  expect(getterOf('activitiesStore/selectedClosed')).toBe(false)
})

test.each([
  ['what was typed stays', 5, 12, 5],
  ['unless the field is smaller', 20, 12, 12],
  ['an empty one gets the whole field', null, 12, 12],
])('the area of a picked field: %s', (_, typed, size, area) => {
  expect(withField({ covered_area: typed }, { id: 'f', coveredArea: size }).covered_area).toBe(area)
})

test('a group brings the fields that the work has not got yet', async () => {
  const fields = ['x', 'y', 'z'].map((land_area_id, i) => ({ land_area_id, covered_area: i + 1 }))
  await act('activitiesStore/clearActivity')
  await act('activitiesStore/chooseFields', [{ land_area_id: 'y', covered_area: 9 }])
  await act('activitiesStore/addFieldsGroup', { _id: 'g', name: 'Hora', covered_area: 6, land_areas: fields })
  await act('activitiesStore/addFieldsGroup', { _id: 'g', name: 'Hora', covered_area: 6, land_areas: fields })
  const rows = state().activity.land_areas!
  expect(rows.map(row => [row.land_area_id, row.covered_area, row.land_areas_group_id])).toEqual([
    ['y', 9, undefined],
    ['x', 1, 'g'],
    ['z', 3, 'g'],
  ])
})

test('fields are chosen anew without losing what is known of those that stay', async () => {
  write({ land_areas: [{ land_area_id: 'x', covered_area: '1,5', water_length: 80 }, { land_area_id: 'y' }, {}] })
  await act('activitiesStore/chooseFields', [
    { land_area_id: 'z', covered_area: 3 },
    { land_area_id: 'x', covered_area: 1.2 },
  ])
  expect(state().activity.land_areas).toEqual([
    { land_area_id: 'x', covered_area: 1.2, water_length: 80 },
    { land_area_id: 'z', covered_area: 3, water_length: null },
  ])
})

test('a change of type takes along only what the new one has', async () => {
  const change = async (oldType: string, newType: string) => {
    write({ inputs: [{ id: '1', input_type: 'crop' }], land_areas: [{ land_area_id: 'f' }] })
    await act('activitiesStore/handleActivityTypeChange', { oldType, newType })
    return [state().activity.inputs?.length, state().activity.land_areas?.length]
  }
  expect(await change('spraying', 'fertilizing')).toEqual([1, 1])
  expect(await change('spraying', 'pasturing')).toEqual([0, 1])
  expect(await change('pasturing', 'stalling')).toEqual([1, undefined])
  expect(await change('moving', 'stalling')).toEqual([1, 1])
})

test('the record that was opened last is the one that is edited', async () => {
  const waiting: Record<string, (record: object) => void> = {}
  answers.Orvana_Activities_GetById = (id: string) => new Promise(answer => (waiting[id] = answer))
  const [first, second] = [
    act('activitiesStore/getActivity', { id: 'first' }),
    act('activitiesStore/getActivity', { id: 'second' }),
  ]
  await vi.waitUntil(() => waiting.second)
  waiting.second!({ _id: 'second' })
  expect(await second).toBe(true)
  waiting.first!({ _id: 'first' })
  expect(await first).toBe(false)
  expect(state().activity).toMatchObject({ _id: 'second', application_type: 'V', fuel: { unit: 'l/ha' } })
})

test('a record that is gone closes the form instead of leaving an empty one', async () => {
  expect(await act('activitiesStore/openActivity', { id: 'gone' })).toBe(false)
  expect(state().activityForm).toMatchObject({ showDialog: false, loading: false })
  expect(feedback).toHaveBeenCalledWith(expect.stringMatching(/activityDoesNotExist$/), 5000)
})

test('a second click saves nothing more, and a refusal keeps what was written', async () => {
  const saves = 'Kelmora_Activities_SubmitActivity'
  write({ note: 'u lesa', land_areas: [{}, { land_area_id: 'f', covered_area: 2 }] })
  answers[saves] = refuse('incorect_form')
  const [first, second] = await Promise.all([act('activitiesStore/saveActivity'), act('activitiesStore/saveActivity')])
  expect([first, second].every(outcome => outcome instanceof Failure)).toBe(true)
  expect(callsOf(saves)).toHaveLength(1)
  expect(callsOf(saves)[0]).toMatchObject({ land_areas: [{ land_area_id: 'f' }] })
  expect(state()).toMatchObject({ saving: false, activity: { note: 'u lesa' } })

  answers[saves] = { _id: 'a' }
  expect(await act('activitiesStore/saveActivity')).toBeUndefined()
  expect(state().activity.note).toBeUndefined()
})

/** A signal that comes when the test says so. */
function offline(method: string) {
  const waiting: ((answer: unknown) => void)[] = []
  answers[method] = () => new Promise(answer => waiting.push(answer))
  return async (answer: unknown, place = 0) => {
    await vi.waitUntil(() => waiting[place])
    waiting.splice(place, 1)[0]!(answer)
  }
}

test('what is corrected while a save waits is saved too', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const saves = 'Kelmora_Activities_SubmitActivity'
  const arrive = offline(saves)
  await act('activitiesStore/clearActivity')
  write({ activity_type: 'spraying', note: 'dávka 1' })
  const saving = act('activitiesStore/saveActivity')
  state().activity.note = 'dávka 3'
  await arrive({ _id: 'a', activity_type: 'spraying', note: 'dávka 1' })
  await vi.waitUntil(() => state().activity._id)
  state().activity.note = 'dávka 3,5'
  await vi.runAllTimersAsync()
  await arrive({ _id: 'a', activity_type: 'spraying', note: 'dávka 3,5' })
  expect(await saving).toBeUndefined()
  vi.useRealTimers()
  expect(callsOf(saves)).toMatchObject([
    { note: 'dávka 1' },
    { _id: 'a', note: 'dávka 3,5', before: { note: 'dávka 1' } },
  ])
  expect(state().activity.note).toBeUndefined()
})

test('what was corrected to its end before the answer came is on its way with that, so that no killed phone loses it', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const saves = 'Kelmora_Activities_SubmitActivity'
  const arrive = offline(saves)
  await act('activitiesStore/clearActivity')
  write({ note: 'dávka 1' })
  const saving = act('activitiesStore/saveActivity')
  state().activity.note = 'dávka 3'
  await vi.advanceTimersByTimeAsync(3000)
  await arrive({ _id: 'a', note: 'dávka 1' })
  await vi.waitUntil(() => callsOf(saves).length === 2, { timeout: 500 })
  await arrive({ _id: 'a', note: 'dávka 3' })
  expect(await saving).toBeUndefined()
  vi.useRealTimers()
})

test('the answer to a form that was left leaves the next one alone', async () => {
  const arrive = offline('Kelmora_Activities_SubmitActivity')
  await act('activitiesStore/clearActivity')
  write({ note: 'A' })
  const first = act('activitiesStore/saveActivity')
  write({ note: 'A, opraveno' })
  await act('activitiesStore/clearActivity')
  write({ note: 'B' })
  const second = act('activitiesStore/saveActivity')
  await arrive({ _id: 'a', note: 'A' })
  await arrive({ _id: 'a', note: 'A, opraveno' }, 1)
  expect(await first).toBeUndefined()
  expect(state()).toMatchObject({ saving: true, activity: { note: 'B' } })
  await arrive({ _id: 'b', note: 'B' })
  expect(await second).toBeUndefined()
  const sent = editsSent().map(({ note }) => note)
  expect(sent).toEqual(['A', 'B', 'A, opraveno'])
})

test('a form that was cancelled takes its waiting save back', async () => {
  void offline('Kelmora_Activities_SubmitActivity')
  write({ note: 'omyl' })
  void act('activitiesStore/saveActivity')
  await vi.waitUntil(() => calls.some(([name]) => name === 'Kelmora_Activities_SubmitActivity'))
  await act('activitiesStore/cancelSaving')
  expect(cancel).toHaveBeenCalledOnce()
  expect(state().saving).toBe(false)
})

const spraying = {
  _id: 'a',
  activity_type: 'spraying',
  note: 'ráno',
  from_date: new Date(2026, 4, 4, 8),
  machine: { name: 'Zetor' },
  land_areas: [{ land_area_id: 'luh', covered_area: 4 }],
  inputs: [{ id: '1', input_type: 'protection', input_id: 'p', dose: 1, dose_unit: 'l/ha', item_move_id: 'm' }],
}

test('a record opens with what was changed in it and still waits for a signal', async () => {
  answers.Orvana_Activities_GetById = spraying
  const method = 'Kelmora_Activities_SubmitActivity'
  waitingChanges.mockReturnValueOnce([
    { method, params: [{ _id: 'b', note: 'jiná práce' }] },
    { method, params: [{ _id: 'a', note: 'v poledne', before: { note: 'ráno' } }] },
  ])
  await act('activitiesStore/getActivity', { id: 'a' })
  expect(state().activity.note).toBe('v poledne')
  expect(state().began!.stored).toEqual({ ...spraying, note: 'v poledne' })
})

test('of a stored record what was changed is sent, with what it was', async () => {
  answers.Orvana_Activities_GetById = spraying
  answers.Orvana_Fields_GetWaterLengths = [{ _id: 'luh', water_length: 120 }]
  await act('activitiesStore/getActivity', { id: 'a' })
  await vi.waitUntil(() => state().activity.land_areas?.[0]?.water_length === 120)
  // as inputs leave it that somebody has only looked at
  Object.assign(state().activity, { price: null, coworkers: [], water: { unit: '' } })
  state().activity.note = ''
  state().activity.inputs![0]!.dose = 2
  await act('activitiesStore/saveActivity')
  const [input] = spraying.inputs
  const inputs = [{ ...input, dose: 2, protection: { selected_rules: [] } }]
  expect(editsSent()).toEqual([{ _id: 'a', note: '', inputs, before: { note: 'ráno', inputs: [input] } }])
})

test('what was refused for a colleague is sent anew as it was written, so that he is not overwritten unseen', async () => {
  answers.Orvana_Activities_GetById = { ...spraying, note: 'v poledne', custom_attributes: { dozor: 'Eva', smena: 2 } }
  const before = { note: 'ráno', custom_attributes: { dozor: null } }
  const typed = { _id: 'a', note: 'večer', custom_attributes: { dozor: 'Jan' }, before }
  await act('activitiesStore/openDraft', typed)
  expect(state().activity.custom_attributes).toEqual({ dozor: 'Jan', smena: 2 })
  await act('activitiesStore/saveActivity')
  expect(editsSent()).toEqual([typed])
})

test.each([
  ['was deleted', 'common.changedMeanwhile', 'activities.form.deletedMeanwhile'],
  ['is a colleague’s by now', 'activities.withOthers.told', 'activities.withOthers.told'],
  ['was never stored', 'shell.connection.followed', 'shell.connection.followed'],
])('whoever mends what he has changed in a work that %s is told so', async (_, refused, told) => {
  mendedReason.mockReturnValue(refused)
  const draft = { _id: 'a', note: 'večer', before: { note: 'ráno' }, opened: spraying }
  await act('activitiesStore/openDraft', draft as never)
  expect(feedback).toHaveBeenCalledWith(told, 10_000)
  expect(state().activity).toMatchObject({ note: 'večer', known_as: 'a' })
})

test.each([
  ['mine', true, 'večer'],
  ['theirs', false, 'v poledne'],
] as const)('of what a colleague has changed too, %s can hold', async (whose, remains, note) => {
  await act('activitiesStore/getActivity', { loadActivity: spraying })
  state().activity.note = 'večer'
  const now = { note: 'v poledne' }
  answers.Kelmora_Activities_SubmitActivity = () => {
    throw new Failure('common.changedMeanwhile', undefined, { fields: ['note'], now })
  }
  expect(await act('activitiesStore/saveActivity')).toMatchObject({ details: { now } })
  expect(feedback).not.toHaveBeenCalled()
  expect(await act('activitiesStore/settleActivity', { now, whose })).toBe(remains)
  expect(state().activity.note).toBe(note)
  answers.Kelmora_Activities_SubmitActivity = { _id: 'a' }
  await act('activitiesStore/saveActivity')
  const sent = remains ? { _id: 'a', note, before: now } : { _id: 'a', before: {} }
  expect(editsSent().at(-1)).toEqual(sent)
})

test.each([
  ['begins earlier', { from_date: at(27, 6) }, 'mine', [at(27, 8), at(27, 11)]],
  ['was on the day before', { from_date: at(26, 8), to_date: at(26, 12) }, 'mine', [at(27, 8), at(27, 11)]],
  ['was on the day before', { from_date: at(26, 8), to_date: at(26, 12) }, 'theirs', [at(26, 8), at(26, 12)]],
  [
    'is still to be done',
    { done: false, from_date: at(30, 0), to_date: at(30, 0) },
    'theirs',
    [at(30, 0), at(30, 0), false],
  ],
] as const)(
  'where a colleague says that a work %s which got another length here, nobody’s times are mixed',
  async (_, changes, whose, [from_date, to_date, done = true]) => {
    const opened = { ...spraying, done: true, from_date: at(27, 8), to_date: at(27, 12) }
    let stored = { ...opened, ...changes } as unknown as Activity
    answers.Kelmora_Activities_SubmitActivity = ({ before, ...edits }: ActivityEdits) => {
      unchangedByOthers(stored, before!, { ...stored, ...edits })
      return (stored = { ...stored, ...edits } as Activity)
    }
    await act('activitiesStore/getActivity', { loadActivity: opened })
    state().activity.to_date = at(27, 11)
    const refusal = await act('activitiesStore/saveActivity')
    const { now } = refusal!.details as ChangedMeanwhile
    await act('activitiesStore/settleActivity', { now, whose })
    expect(state().activity).toMatchObject({ from_date, to_date, done })
    expect(await act('activitiesStore/saveActivity')).toBeUndefined()
    expect(stored).toMatchObject({ from_date, to_date, done })
  },
)

/** The server's part in a conflict over one work. */
function storedAs(work: object) {
  const now = { work: work as Activity }
  answers.Orvana_Activities_GetById = () => now.work
  answers.Kelmora_Activities_SubmitActivity = ({ before, opened, ...edits }: ActivityEdits) => {
    unchangedByOthers(now.work, ...meantOfPlan(now.work, opened, before!, { ...now.work, ...edits }))
    return (now.work = { ...now.work, ...edits } as Activity)
  }
  return now
}
const dosed = (dose: number) => ({ inputs: [{ ...spraying.inputs[0]!, dose }] })
const planned = { ...spraying, done: false, from_date: at(27, 7), to_date: at(27, 7) }
const carriedOut = { done: true, from_date: at(27, 8), to_date: at(27, 12) }

test('whoever has changed a plan that is carried out by then is shown the work as it was done', async () => {
  storedAs({ ...planned, ...carriedOut })
  const before = { inputs: planned.inputs }
  await act('activitiesStore/openDraft', { _id: 'a', ...dosed(2), before, opened: planned } as never)
  expect(state().activity).toMatchObject({ ...carriedOut, ...dosed(1) })
  expect(state().began).toMatchObject({ stored: carriedOut })
})

test('whoever keeps his own dose leaves the store that a colleague has chosen', async () => {
  const [input] = spraying.inputs
  const now = storedAs({ ...spraying, inputs: [{ ...input, store_item_id: 'card' }] })
  await act('activitiesStore/getActivity', { loadActivity: spraying })
  state().activity.inputs![0]!.dose = 2
  const refusal = await act('activitiesStore/saveActivity')
  await act('activitiesStore/settleActivity', { now: (refusal!.details as ChangedMeanwhile).now, whose: 'mine' })
  expect(await act('activitiesStore/saveActivity')).toBeUndefined()
  expect(now.work.inputs).toMatchObject([{ dose: 2, store_item_id: 'card' }])
})

test.each([
  ['mine', 1],
  ['theirs', 2],
] as const)('who finished a plan without a signal reads what was changed in it, and %s holds', async (whose, dose) => {
  const now = storedAs({ ...planned, ...dosed(2) })
  const before = { done: false, from_date: planned.from_date, to_date: planned.to_date }
  const refused = { _id: 'a', ...carriedOut, before, opened: planned as unknown as Activity }
  await act('activitiesStore/openDraft', refused as never)
  expect(state().activity).toMatchObject({ ...carriedOut, inputs: [{ dose: 1 }] })
  const refusal = await act('activitiesStore/saveActivity')
  await act('activitiesStore/settleActivity', { now: (refusal!.details as ChangedMeanwhile).now, whose })
  expect(await act('activitiesStore/saveActivity')).toBeUndefined()
  expect(now.work).toMatchObject({ ...carriedOut, inputs: [{ dose }] })
})

test('who has finished a plan that a colleague has finished with another dose can keep his own', async () => {
  const now = storedAs({ ...planned, ...carriedOut, ...dosed(2) })
  await act('activitiesStore/getActivity', { loadActivity: planned })
  Object.assign(state().activity, { ...carriedOut, ...dosed(3) })
  const refusal = await act('activitiesStore/saveActivity')
  await act('activitiesStore/settleActivity', { now: (refusal!.details as ChangedMeanwhile).now, whose: 'mine' })
  expect(await act('activitiesStore/saveActivity')).toBeUndefined()
  expect(now.work).toMatchObject({ ...carriedOut, ...dosed(3) })
})

const shared = { ...planned, driver_id: undefined, assignees: ['josef', 'jana'] }
const byJosef = { ...shared, ...carriedOut, driver_id: 'josef' }
test.each<[string, opened: object, now: object, isOwn: boolean]>([
  ['has finished', shared, byJosef, true],
  ['was to drive for, and has finished alone', { ...shared, driver_id: 'josef' }, byJosef, true],
  ['has finished with her', shared, { ...byJosef, coworkers: ['jana'] }, false],
  ['has finished on another field', shared, { ...byJosef, land_areas: [{ land_area_id: 'hora' }] }, false],
  ['has only changed', shared, { ...shared, ...dosed(2) }, false],
  ['alone was to do, for whom she ticks it off', { ...shared, assignees: ['josef'] }, byJosef, false],
  ['had finished before she corrected it', byJosef, { ...byJosef, note: 'večer' }, false],
])('what she did of a plan that a colleague %s', async (_, opened, now, isOwn) => {
  storedAs(now)
  await act('activitiesStore/getActivity', { loadActivity: opened })
  Object.assign(state().activity, { done: true, note: 'moje', from_date: at(27, 8), to_date: at(27, 9) })
  expect(await act('activitiesStore/writeBeside')).toBe(isOwn ? 'begun' : undefined)
  const own = { known_as: 'a', beside: true, driver_id: 'jana', to_date: at(27, 9) }
  expect(state().activity).toMatchObject({ note: 'moje', ...(isOwn && own) })
  expect(state().activity._id).toBe(isOwn ? undefined : 'a')
})

test('who leaves a field to the colleague that has done it too keeps the others, with their share', async () => {
  const land_areas = ['les', 'hora'].map(land_area_id => ({ land_area_id, covered_area: 5 }))
  const fuel = { consumed: 30, unit: 'l' }
  storedAs({ ...byJosef, land_areas: land_areas.slice(1) })
  await act('activitiesStore/getActivity', { loadActivity: { ...shared, land_areas } })
  Object.assign(state().activity, { done: true, fuel, from_date: at(27, 8), to_date: at(27, 9) })
  answered.value = 'close-dialog'
  expect(await act('activitiesStore/writeBeside')).toBe('begun')
  answered.value = 'on-confirm'
  const own = { known_as: 'a', beside: true, fuel: { ...fuel, consumed: 15 } }
  expect(state().activity).toMatchObject({ ...own, land_areas: [{ land_area_id: 'les' }] })
})

test.each([
  ['mine', { dozor: 'Jan', tlak: 3 }, { dozor: 'Jan', tlak: 3 }],
  ['theirs', { dozor: 'Eva', tlak: 3 }, { tlak: 3 }],
] as const)(
  "where one of the farm's attributes was changed by both, %s holds and the others stay",
  async (whose, shown, sent) => {
    await act('activitiesStore/getActivity', {
      loadActivity: { ...spraying, custom_attributes: { dozor: 'Petr', smena: 2 } },
    })
    state().activity.custom_attributes = { dozor: 'Jan', smena: 2, tlak: 3 }
    const now = { custom_attributes: { dozor: 'Eva' } }
    expect(await act('activitiesStore/settleActivity', { now, whose })).toBe(true)
    expect(state().activity.custom_attributes).toEqual({ ...shown, smena: 2 })
    answers.Kelmora_Activities_SubmitActivity = { _id: 'a' }
    await act('activitiesStore/saveActivity')
    const before = { ...('dozor' in sent && { dozor: 'Eva' }), tlak: null }
    expect(editsSent().at(-1)).toEqual({
      _id: 'a',
      custom_attributes: sent,
      before: { custom_attributes: before },
    })
  },
)

test('an answer to an earlier search changes nothing, and pages follow each other without repeats', async () => {
  const waiting: Record<string, (found: object) => void> = {}
  answers.Orvana_InputSearch_FertilizersSearch = ({ search }: { search: string }) =>
    new Promise(answer => (waiting[search] = answer))
  void act('activitiesStore/queryFertilizerSelection', { search: 'l' })
  void act('activitiesStore/queryFertilizerSelection', { search: 'la' })
  await vi.waitUntil(() => waiting.la)
  waiting.la!({ results: [{ _id: 'lav' }], allCount: 40 })
  await vi.waitUntil(() => !state().fertilizerSearch.loading)
  waiting.l!({ results: [{ _id: 'lukovit' }], allCount: 90 })
  await Promise.resolve()
  expect(state().fertilizerSearch.fertilizers).toEqual([{ _id: 'lav' }])

  answers.Orvana_InputSearch_FertilizersSearch = { results: [{ _id: 'lav' }, { _id: 'ladek' }], allCount: 40 }
  await act('activitiesStore/loadMoreFertilizers')
  expect(state().fertilizerSearch).toMatchObject({ fertilizers: [{ _id: 'lav' }, { _id: 'ladek' }], skip: 60 })
  expect(callsOf('Orvana_InputSearch_FertilizersSearch').at(-1)).toMatchObject({ search: 'la', skip: 30, limit: 30 })
})

test('stalls of the registry become groups of categories', async () => {
  const cows = { attributes: { Kod: '5', Popis: 'Krávy' }, PrumernyDenniStav: '7,25' }
  const stable = { Staj: 2, Kategorie: cows }
  answers.Orvana_EagriNG_GetAnimals = [
    { status: 'rejected' },
    {
      status: 'fulfilled',
      value: { KrmneDnyResult: { Provozovna: { RegistracniCislo: 'CZ1', NazevProvozovny: 'Kravín', Staj: stable } } },
    },
  ]
  const groups = await ActivityHelpers.fetchAndCreateFeedingCategories(new Date(), new Date())
  expect(groups).toMatchObject([
    { stallNumber: '2', premiseNumber: 'CZ1', options: [{ label: 'Krávy (7,25 ks)', value: 'CZ1/2-5' }] },
  ])
})

const sprayedNitrogen = { id: 'a', input_type: 'fertilizer', input_id: 'dam' }
test.each([
  ['a harvest', { activity_type: 'harvesting' }, 'planned', 'maize'],
  ['what is spread on stubble', { activity_type: 'fertilizing' }, 'planned', undefined],
  ['a pass over the ground, while the crop is still entered', { activity_type: 'tilling_2' }, undefined, undefined],
  ['a spraying of what stands', { activity_type: 'spraying' }, undefined, 'maize'],
  ['a spraying after the crop has left', { activity_type: 'spraying' }, 'planned', undefined],
  ['a fertiliser that is sprayed', { activity_type: 'spraying', inputs: [sprayedNitrogen] }, undefined, undefined],
])('%s is shown the balance of the crop that it stands under in the books', async (_, work, next, asked) => {
  const crop = { _id: 'maize', crop_name: 'Kukuřice', ...(next && { next: { crop_id: '105', crop_name: 'Pšenice' } }) }
  answers.Orvana_Activities_GetCropsOfFields = { f: crop }
  write({ ...work, from_date: new Date(2026, 9, 10), land_areas: [{ land_area_id: 'f', covered_area: 1 }] })
  await act('activitiesStore/loadActivityCropInfo')
  const [{ fields }] = callsOf('Orvana_Reports_GetCropsFertilizersReport') as unknown as [{ fields: object[] }]
  expect(fields).toEqual([{ fieldId: 'f', ...(asked ? { fieldCropId: asked } : { covered_area: 1 }) }])
})

test('the balance is asked for anew with another fertiliser, and not with another dose', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const land_areas = [{ land_area_id: 'f', covered_area: 1 }]
  write({ activity_type: 'fertilizing', from_date: new Date(2026, 3, 11), land_areas })
  await act('activitiesStore/loadActivityCropInfo')
  const input = { id: '1', input_type: 'fertilizer', input_id: 'lav' }
  for (const typed of [{ dose: 1 }, { dose: 12 }, { dose: 12, input_id: 'npk' }]) {
    write({ inputs: [{ ...input, ...typed }] })
    void act('activitiesStore/recomputeNutrients')
    await vi.runAllTimersAsync()
  }
  vi.useRealTimers()
  const asked = callsOf('Orvana_Reports_GetCropsFertilizersReport') as unknown as { spreading?: WorkingCopy }[]
  expect(asked.map(({ spreading }) => spreading?.inputs?.[0]?.input_id)).toEqual([undefined, 'lav', 'npk'])
})

test('of crops side by side the form asks for the one in which the chosen product is allowed', async () => {
  vi.useFakeTimers()
  write({ land_areas: [{ land_area_id: 'f', covered_area: 3 }], inputs: [{ id: 'a', input_type: 'protection' }] })
  await act('activitiesStore/loadActivityCropInfo')
  await act('activitiesStore/openPlantsProtectionSearchModal', { index: 0 })
  await act('activitiesStore/setPlantsProtectionToInput', { _id: 'nico', OJP: 'Nikosulfuron', ROZHODNUTI: [] })
  await vi.runAllTimersAsync()
  vi.useRealTimers()
  const asked = callsOf('Orvana_Activities_GetCropsOfFields') as unknown as { products: string[] }[]
  expect(asked.map(({ products }) => products)).toEqual([[], ['nico']])
})

test.each([
  ['was saved', 'a', 'barley'],
  ['is new, whose card follows what is typed', undefined, undefined],
])('the crop of a harvest is that of its card once it %s', async (_, _id, store_item_id) => {
  const land_areas = [{ land_area_id: 'f', covered_area: 1 }]
  write({ _id, activity_type: 'harvesting', land_areas, activity_data: { store_item_id: 'barley' } })
  await act('activitiesStore/loadActivityCropInfo')
  expect(callsOf('Orvana_Activities_GetCropsOfFields')).toMatchObject([{ store_item_id }])
})

test('products of an earlier work keep dose and purpose, and get the restrictions of the register', async () => {
  const uses = ['padlí', 'rez'].map(SO => ({ SO, DAVKA: '1 l/ha' }))
  answers.Orvana_Eagri_GetPlantsProtection = { _id: 'p', OJP: 'Tebukonazol', ROZHODNUTI: [{ POUZITI: uses }] }
  write({ inputs: [{ id: 'a', input_type: 'protection' }] })
  const used = { id: 'a', input_type: 'protection', input_id: 'p', dose: 1, dose_unit: 'l/ha' }
  await act('activitiesStore/repeatInputs', [
    { ...used, protection: { targetOrganism: 'rez' } },
    { ...used, id: 'removed meanwhile' },
  ])
  expect(state().activity.inputs).toMatchObject([
    { ...used, protection: { targetOrganism: 'rez', reason: 'padlí, rez', selected_rules: [] } },
  ])
})

test('another product takes over nothing that was said of the former one, however late the register answers', async () => {
  const arrive = offline('Orvana_Eagri_GetPlantsProtection')
  const former = { reason: 'padlí', targetOrganism: 'padlí', selected_rules: ['okraj'], is_efficient: true }
  write({ inputs: [{ id: 'a', input_type: 'protection', input_id: 'fungicide', protection: former }] })
  await act('activitiesStore/openPlantsProtectionSearchModal', { index: 0 })
  const choosing = act('activitiesStore/setPlantsProtectionToInput', { _id: 'p', OJP: 'Glyfosát', ROZHODNUTI: [] })
  const purpose = () => state().activity.inputs![0]!.protection
  expect(purpose()).toEqual({ reason: null, targetOrganism: null, selected_rules: [], is_efficient: true })

  purpose()!.targetOrganism = 'pýr'
  await arrive({ _id: 'p', OJP: 'Glyfosát', ROZHODNUTI: [{ POUZITI: ['pýr', 'pcháč'].map(SO => ({ SO })) }] })
  await choosing
  expect(purpose()).toMatchObject({ reason: 'pýr, pcháč', targetOrganism: 'pýr', selected_rules: [] })
})

test.each<[string, WorkingCopy, typed: number | undefined, hectares: number]>([
  ['finds its crop on a part of the field', {}, undefined, 5],
  ['keeps the hectares that somebody has typed', {}, 12, 12],
  ['was saved with all of the field', { _id: 'a' }, undefined, 12],
])('a harvest that %s', async (_, work, typed, hectares) => {
  answers.Orvana_Activities_GetCropsOfFields = { f: { _id: 'beet', crop_id: '249', part: { hectares: 5, of: 12 } } }
  write({ ...work, activity_type: 'harvesting', from_date: at(1, 8) })
  write({ land_areas: [{ land_area_id: 'f', covered_area: 12 }] })
  if (work._id) state().began = began(state().activity)
  await act('activitiesStore/loadActivityCropInfo')
  const [row] = state().activity.land_areas!
  if (typed) row!.covered_area = typed
  await act('activitiesStore/loadActivityCropInfo')
  expect(row!.covered_area).toBe(hectares)
})

test('what other harvests have left of a crop is proposed once, and stays as it was seen or put right', async () => {
  const left = { hectares: 12, of: 20 }
  const answer = (...fields: string[]) =>
    (answers.Orvana_Activities_GetCropsOfFields = Object.fromEntries(
      fields.map(id => [id, { _id: id, crop_id: '105', left }]),
    ))
  const hectares = () => state().activity.land_areas!.map(row => row.covered_area)
  const load = () => act('activitiesStore/loadActivityCropInfo')
  const land_areas = [{ land_area_id: 'a', covered_area: 20 }]
  answer('a')
  write({ activity_type: 'harvesting', from_date: at(2, 8), land_areas })
  await load()
  expect(hectares()).toEqual([12])

  state().activity.land_areas![0]!.covered_area = 20
  await load()
  expect(hectares()).toEqual([20])

  // another day, on which nothing was harvested yet, and back
  answer()
  await load()
  answer('a', 'b')
  await act('activitiesStore/chooseFields', [...land_areas, { land_area_id: 'b', covered_area: 20 }])
  await load()
  expect(hectares()).toEqual([20, 12])

  // the same form on a page that was opened anew
  await act('activitiesStore/clearActivity')
  await act('activitiesStore/goOn', {
    activity: { activity_type: 'harvesting', from_date: at(2, 8), land_areas },
    began: undefined,
  })
  await load()
  expect(hectares()).toEqual([20])
})

const harvests = (hectares: number) => ({ a: { _id: 'a', crop_id: '105', left: { hectares, of: 20 } } })
/** Other work isn't told what harvests have left. */
const turnInto = (activity_type: string, hectares = 12) => {
  answers.Orvana_Activities_GetCropsOfFields = activity_type === 'harvesting' ? harvests(hectares) : {}
  write({ activity_type })
  return act('activitiesStore/loadActivityCropInfo')
}
test.each<[string, since: () => unknown, hectares: number]>([
  [
    'that was taken out and comes back',
    () => {
      void act('activitiesStore/removeLandArea', 0)
      return act('activitiesStore/chooseFields', [{ land_area_id: 'a', covered_area: 20 }])
    },
    12,
  ],
  [
    'of a form that nobody has touched since a colleague went on',
    () => {
      state().shownLand = []
      return turnInto('harvesting', 1)
    },
    1,
  ],
  [
    'that another kind of work was on as a whole meanwhile',
    async () => {
      await turnInto('tilling')
      expect(state().activity.land_areas![0]!.covered_area).toBe(20)
    },
    12,
  ],
  [
    'whose hectares were put right, though the work was another kind meanwhile',
    () => {
      state().activity.land_areas![0]!.covered_area = 20
      return turnInto('tilling')
    },
    20,
  ],
])('of a crop its rest is proposed on a field %s', async (_, since, hectares) => {
  write({ from_date: at(2, 8), land_areas: [{ land_area_id: 'a', covered_area: 20 }] })
  await turnInto('tilling')
  await turnInto('harvesting')
  expect(state().activity.land_areas![0]!.covered_area).toBe(12)
  await since()
  await turnInto('harvesting')
  expect(state().activity.land_areas![0]!.covered_area).toBe(hectares)
})
