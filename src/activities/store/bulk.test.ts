import { beforeEach, expect, test, vi } from 'vitest'
import { Failure } from '../../platform/data.ts'
import { setSent, startMirror } from '../../platform/documents/browser/mirror.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { act, commit, stateOf } from '../../platform/store/browser/modules.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import { Activities } from '../data/activities.ts'
import activitiesStore from './activitiesStore.ts'
import type { WorkingCopy } from './workingCopy.ts'

const feedback = vi.hoisted(() => vi.fn())
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/modules.ts')),
  ...(await import('../../platform/forms/browser/latestAnswer.ts')),
  failureText: (failure: Error) => failure.message,
  userId: () => 'jana',
  stillRevocable: () => (start: () => unknown) => start(),
  storageArea: () => ({}),
  recall: async () => undefined,
}))
const offerOfCrops = vi.hoisted(() => vi.fn())
vi.mock('../ui/form/sownCrop.ts', () => ({ offerOfCrops }))
vi.mock('../../widgets/offers.ts', () => ({ feedback, feedbackWithUndo: vi.fn() }))
vi.mock('../../shell/offers.ts', () => ({ subsCache: { subscribe: vi.fn() } }))

const updates = 'Kelmora_Activities_UpdateActivity'
const shares = 'Kelmora_Activities_GetActivitiesFuelAreaRelativeConsumptions'
const merging = 'Kelmora_Activities_MergeActivities'

/** What the server says to a method; a function gets the argument. */
let answers: Record<string, unknown>
let calls: [name: string, argument: never][]
const callsOf = (name: string) => calls.flatMap(([called, argument]) => (called === name ? [argument] : []))
const changed = () => callsOf(updates).map(({ id }: { id: string }) => id)
beforeEach(() => {
  startMirror()
  freshStores({ activitiesStore })
  answers = {
    Orvana_Activities_GetActivityTypesOptions: [],
    Kelmora_Activities_GetDistinctLandAreas: [],
    Orvana_Fields_GetWaterLengths: [],
    Orvana_Activities_GetSaid: [],
  }
  calls = []
  feedback.mockClear()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  setRoad(async ({ name }, given) => {
    calls.push([name, given[0] as never])
    const answer = answers[name]
    return typeof answer === 'function' ? (answer as (given: unknown) => unknown)(given[0]) : answer
  })
})

const state = () => stateOf('activitiesStore')
const write = (values: WorkingCopy) => commit('activitiesStore/setActivity', { ...state().activity, ...values })
/** The bulk form over some records. */
async function bulk(ids: string[], form: WorkingCopy) {
  commit('activitiesStore/setAllSelected', ids)
  await act('activitiesStore/openBulkUpdate')
  write(form)
  calls = []
  const steps: [number, number][] = []
  const save = () =>
    act('activitiesStore/bulkSaveActivities', {
      replaceInputs: false,
      progressCallback: (record: number, of: number) => steps.push([record, of]),
    })
  return { save, steps }
}

test('litres for all records are shared among them', async () => {
  answers[shares] = { a: 0.25, b: 0.75 }
  const { save, steps } = await bulk(['a', 'b'], { fuel: { consumed: 100, unit: 'L_BULK_ALL' } })
  expect(await save()).toEqual({ changed: 2, of: 2 })
  expect(callsOf(updates)).toMatchObject([
    { id: 'a', torso: {}, fuel: { consumed: 25, unit: 'l' } },
    { id: 'b', torso: {}, fuel: { consumed: 75, unit: 'l' } },
  ])
  expect(steps).toEqual([
    [1, 2],
    [2, 2],
  ])
  expect(state()).toMatchObject({ selected: [], activitiesBulkUpdateForm: { showDialog: false } })
})

test('the hectares that the form gives to a field decide on the shares too', async () => {
  answers[shares] = { a: 0.2, b: 0.8 }
  const land_areas = [{ land_area_id: 'luh', covered_area: 1 }]
  const { save } = await bulk(['a', 'b'], { land_areas, fuel: { consumed: 100, unit: 'L_BULK_ALL' } })
  await save()
  expect(callsOf(shares)).toEqual([{ ids: ['a', 'b'], consumed: 1, land_areas: [['luh', 1]] }])
})

test.each<[string, string, object, object]>([
  ['tonnes of all are shared by hectares', 'harvesting', { yield: 10, yield_unit: 't' }, { yield: 4, yield_unit: 't' }],
  [
    'tonnes per hectare hold for each',
    'harvesting',
    { yield: 8, yield_unit: 't/ha' },
    { yield: 8, yield_unit: 't/ha' },
  ],
  ['what was brought is an amount', 'movingToField', { amount: 10, unit: 't', yield: 3 }, { amount: 4, unit: 't' }],
  [
    'a preset unit alone says nothing',
    'harvesting',
    { yield_unit: 't', product_name: 'zrno' },
    { product_name: 'zrno' },
  ],
])('a product entered for several records: %s', async (_, activity_type, activity_data, sent) => {
  answers[shares] = { a: 0.4, b: 0.6 }
  const { save } = await bulk(['a', 'b'], { activity_type, activity_data })
  await save()
  const [{ torso }] = callsOf(updates) as unknown as [{ torso: object }]
  expect(torso).toEqual({ activity_data: sent })
})

test('what is left empty stays as it is, and false is an answer', async () => {
  const { save } = await bulk(['a'], {
    note: '   ',
    implements: [],
    coworkers: [],
    application_type: '',
    custom_attributes: { a1: null },
    activity_data: { product_quality: {} },
    secondary_employment: false,
    driver_id: 'petr',
    not_included_in_fuel_report: 'default',
    land_areas: [{ land_area_id: 'luh', covered_area: null }],
  })
  await save()
  expect(callsOf(updates)).toEqual([
    {
      id: 'a',
      land_areas: [],
      replaceInputs: false,
      ratio: 1,
      torso: { secondary_employment: false, driver_id: 'petr', not_included_in_fuel_report: null },
    },
  ])
})

test('the crops of sowings that are moved together are asked about at once, by what these were and are', async () => {
  const said = (day: number) => (given: { ids: string[] }) =>
    given.ids.map(_id => ({ _id, from_date: new Date(2026, 8, day) }))
  answers.Orvana_Activities_GetSaid = said(20)
  const { save } = await bulk(['a', 'b'], { from_date: new Date(2026, 8, 25) })
  answers.Orvana_Activities_GetSaid = said(25)
  offerOfCrops.mockClear()
  await save()
  await vi.waitFor(() => expect(offerOfCrops).toHaveBeenCalled())
  const [before, now] = [said(20), said(25)].map(each => each({ ids: ['a', 'b'] }))
  expect(offerOfCrops.mock.calls).toEqual([[now!.map((work, i) => [work, before![i]])]])
})

test('an empty form asks nothing of the server and keeps the selection', async () => {
  const { save } = await bulk(['a'], { note: '   ' })
  expect(await save()).toEqual({ changed: 0, of: 0 })
  expect([calls, state().selected, state().activitiesBulkUpdateForm.showDialog]).toEqual([[], ['a'], false])
})

test('the kind of tilling goes with its type, and of the attributes only what was filled in goes out', async () => {
  const { save } = await bulk(['a'], { activity_type: 'tilling 3', custom_attributes: { a1: 'nové', a2: null } })
  await save()
  const type = { activityType: 'tilling', secondaryType: '3' }
  expect(callsOf(updates)).toMatchObject([{ type, torso: { custom_attributes: { a1: 'nové' } } }])
})

test('after a failure the rest stays selected, the record that failed last, and what was typed too', async () => {
  answers[shares] = ({ ids }: { ids: string[] }) => Object.fromEntries(ids.map(id => [id, 1 / ids.length]))
  const form = { note: 'hotovo', fuel: { consumed: 40, unit: 'L_BULK_ALL' } }
  const { save } = await bulk(['a', 'b', 'c', 'd'], form)
  answers[updates] = ({ id }: { id: string }) => {
    if (id === 'b') throw new Failure(500, 'no')
  }
  expect(await save()).toMatchObject({ changed: 1, of: 4, failure: expect.any(String) as string })
  expect(feedback).toHaveBeenCalledWith(expect.stringContaining('activitiesNotChanged'), 5000)
  expect(state()).toMatchObject({ selected: ['c', 'd', 'b'], activitiesBulkUpdateForm: { showDialog: true } })
  expect(state().activity.note).toBe('hotovo')

  write({ note: 'opraveno' })
  answers[updates] = undefined
  expect(await save()).toEqual({ changed: 3, of: 3 })
  expect(changed()).toEqual(['a', 'b', 'c', 'd', 'b'])
  expect(callsOf(updates).at(-1)).toMatchObject({ torso: { note: 'opraveno' } })
  // ten litres are each record's part of what was entered for all four
  const litres = callsOf(updates).map(({ fuel }: { fuel: { consumed: number } }) => fuel.consumed)
  expect(litres).toEqual([10, 10, 10, 10, 10])
})

test('who stops while a record waits for a signal does not get it changed twice', async () => {
  const { save } = await bulk(['a', 'b', 'c'], { note: 'hotovo' })
  let arrive = () => {}
  answers[updates] = ({ id }: { id: string }) => id === 'b' && new Promise<void>(answer => (arrive = answer))
  const saving = save()
  await vi.waitUntil(() => changed().includes('b'))
  await act('activitiesStore/stopBulkSave')
  expect(await saving).toEqual({ changed: 1, of: 3 })
  expect(state().selected).toEqual(['b', 'c'])

  const again = save()
  arrive()
  expect(await again).toEqual({ changed: 1, of: 1 })
  expect(changed()).toEqual(['a', 'b', 'c'])
})

test('the fields of the selection come after the form, and not into another one', async () => {
  let name = (_: string[]) => {}
  await bulk(['a'], {})
  answers.Kelmora_Activities_GetDistinctLandAreas = () => new Promise<string[]>(answer => (name = answer))
  const isOpen = () => state().activitiesBulkUpdateForm.showDialog
  await act('activitiesStore/closeBulkUpdate')
  const opening = act('activitiesStore/openBulkUpdate')
  await vi.waitUntil(isOpen)
  write({ note: 'ráno' })
  name(['luh'])
  await opening
  expect(state().activity).toMatchObject({ note: 'ráno', land_areas: [{ land_area_id: 'luh', covered_area: null }] })

  await act('activitiesStore/closeBulkUpdate')
  const left = act('activitiesStore/openBulkUpdate')
  await vi.waitUntil(isOpen)
  await act('activitiesStore/closeBulkUpdate')
  name(['luh'])
  expect(await left).toBe(false)
  expect(state().activity.land_areas).toEqual([])
})

test('a late harvest that is changed with others is of the crop that has just ended', async () => {
  const day = new Date(2026, 7, 4)
  setSent(Activities.name, 'a', () => ({ _id: 'a', from_date: day, to_date: day }))
  answers.Kelmora_Activities_GetDistinctLandAreas = ['luh']
  answers.Orvana_Activities_GetCropsOfFields = ({ activity_type }: { activity_type: string }) => ({
    luh: { crop_id: activity_type === 'harvesting' ? 'barley' : 'mustard' },
  })
  await bulk(['a'], { activity_type: 'harvesting' })
  await act('activitiesStore/loadCropsOfSelected')
  expect(state().fieldCrops).toEqual({ luh: { crop_id: 'barley' } })
})

test.each([
  ['a running one', 'ERR_NOTCLOSED', 'activities.merge.notClosed', /activitiesNotMergedClosed$/],
  ['litres and litres per hectare', 'incorect_fuel_unit', 'activities.merge.fuelUnits', /merge\.fuelUnits$/],
  ['no answer', 500, 'common.serverError', /activitiesNotMerged$/],
])('works that could not be merged stay selected and say why: %s', async (_, code, reason, told) => {
  await bulk(['a', 'b'], {})
  answers[merging] = () => {
    throw new Failure(code, reason)
  }
  expect(await act('activitiesStore/bulkMerge')).toBe(false)
  expect(feedback).toHaveBeenCalledWith(expect.stringMatching(told))
  expect(state().selected).toEqual(['a', 'b'])
})

test('what a colleague has archived is named, and the others are changed', async () => {
  const archived = {
    _id: 'b',
    activity_type: 'tilling',
    from_date: new Date(2026, 4, 4),
    to_date: new Date(2026, 4, 4),
  }
  answers.Orvana_Activities_GetById = archived
  answers[updates] = ({ id }: { id: string }) => {
    if (id === 'b') throw new Failure('activity.not_saved', 'activities.archivedMeanwhile')
  }
  const { save } = await bulk(['a', 'b', 'c'], { note: 'po dešti' })
  expect(await save()).toEqual({ changed: 2, of: 2 })
  expect([changed(), state().selected]).toEqual([['a', 'b', 'c'], []])
  await vi.waitUntil(() => feedback.mock.calls.length)
  const told = { count: 1, names: expect.stringContaining('4') as string }
  expect(feedback).toHaveBeenLastCalledWith('activities.bulk.skipped', expect.any(Number), told)
})

test('what a colleague has written meanwhile stays and is told; who changes it once more has his own', async () => {
  const day = new Date(2026, 7, 4)
  const held = {
    _id: 'a',
    from_date: day,
    to_date: day,
    note: 'sucho',
    activity_data: { yield: 5, yield_unit: 't' },
    driver_id: 'petr',
  }
  setSent(Activities.name, 'a', () => held)
  answers.Orvana_Activities_GetSaid = [{ _id: 'b', custom_attributes: { a1: 'staré', a2: 'jiné' } }]
  const { save } = await bulk(['a', 'b'], {
    note: 'mokro',
    activity_type: 'harvesting',
    activity_data: { yield: 8, yield_unit: 't/ha' },
    custom_attributes: { a1: 'nové' },
  })
  answers[updates] = ({ id }: { id: string }) => {
    if (id !== 'a' || changed().length > 2) return
    throw new Failure('common.changedMeanwhile', undefined, {
      who: 'Eva',
      fields: ['note', 'activity_data.yield'],
      now: {},
    })
  }
  expect(await save()).toEqual({ changed: 1, of: 2, theirs: { a: expect.stringContaining('changedBy') as string } })
  expect(state()).toMatchObject({ selected: ['a'], activitiesBulkUpdateForm: { showDialog: true } })
  expect(await save()).toEqual({ changed: 1, of: 1 })
  const before = { activity_type: null, note: null, 'activity_data.yield': null, 'activity_data.yield_unit': null }
  expect(callsOf(updates).map(call => (call as { before?: object }).before)).toEqual([
    {
      ...before,
      note: 'sucho',
      'activity_data.yield': 5,
      'activity_data.yield_unit': 't',
      custom_attributes: { a1: null },
    },
    { ...before, custom_attributes: { a1: 'staré' } },
    undefined,
  ])
})

test('a plan that a colleague has carried out meanwhile stays as he has left it, and is named', async () => {
  const day = new Date(2026, 7, 4)
  const plan = { _id: 'plan', from_date: day, to_date: day, done: false }
  setSent(Activities.name, 'plan', () => plan)
  answers[updates] = () => {
    throw new Failure('activity.carried_out', 'Práce je už hotová')
  }
  const { save } = await bulk(['plan'], { note: 'až uschne' })
  expect(await save()).toEqual({ changed: 0, of: 0 })
  await vi.waitUntil(() => feedback.mock.calls.length)
  expect(feedback).toHaveBeenLastCalledWith('activities.bulk.skipped', expect.any(Number), expect.anything())
  expect(callsOf(updates)).toMatchObject([{ before: { done: false } }])
})

test.each([
  [true, 0],
  [false, 2],
])('plans among the works are never confirmed: %s', async (user_confirmed, changedWorks) => {
  answers.Orvana_Activities_GetSaid = [
    { _id: 'done', done: true },
    { _id: 'plan', done: false },
  ]
  const { save } = await bulk(['done', 'plan'], { user_confirmed })
  expect(await save()).toMatchObject({ changed: changedWorks, of: 2 })
  expect(changed()).toHaveLength(changedWorks)
})

test('a start or an end that is given to many works moves each of them, and stretches none', async () => {
  const june = (day: number, hour: number) => new Date(2026, 5, day, hour)
  const works: Record<string, object> = {
    morning: { from_date: june(10, 7), to_date: june(10, 10) },
    evening: { from_date: june(12, 17), to_date: june(12, 19) },
  }
  answers.Orvana_Activities_GetById = (id: string) => works[id]
  const { save } = await bulk(Object.keys(works), { from_date: june(5, 7) })
  await save()
  const torsos = () => callsOf(updates).map(({ torso }: { torso: object }) => torso)
  expect(torsos()).toEqual([
    { from_date: june(5, 7), to_date: june(5, 10) },
    { from_date: june(5, 7), to_date: june(5, 9) },
  ])
  const ended = await bulk(Object.keys(works), { to_date: june(12, 20) })
  await ended.save()
  expect(torsos()).toEqual([{ from_date: june(12, 17), to_date: june(12, 20) }, { to_date: june(12, 20) }])
  const whole = await bulk(['morning'], { from_date: june(15, 7), to_date: june(15, 8) })
  await whole.save()
  expect(torsos()).toEqual([{ from_date: june(15, 7), to_date: june(15, 8) }])
})

test.each<[what: string, action: 'bulkDelete' | 'bulkArchive', method: string]>([
  ['are deleted', 'bulkDelete', 'Kelmora_Activities_RemoveActivity'],
  ['are archived', 'bulkArchive', 'Kelmora_Activities_ArchiveActivity'],
])('proposals that %s are so as long as no colleague has confirmed them; his are named', async (_, action, method) => {
  commit('activitiesStore/setSelected', [
    ['a', true, true],
    ['b', true, true],
    ['c', true, false],
  ])
  answers[method] = 2
  answers.Orvana_Activities_GetTakenOver = ['b']
  await act(`activitiesStore/${action}`)
  expect(callsOf(method)).toMatchObject([{ id: ['a', 'b', 'c'], proposals: ['a', 'b'] }])
  const told = expect.objectContaining({ count: 1 }) as object
  await vi.waitUntil(() => feedback.mock.calls.length)
  expect(feedback).toHaveBeenLastCalledWith('activities.bulk.skipped', expect.any(Number), told)
})

test('a bulk change says what was chosen as a proposal, and what a colleague has confirmed is named', async () => {
  const { save } = await bulk([], { note: 'po dešti', fuel: { consumed: 5, unit: 'L_BULK_EVERY' } })
  commit('activitiesStore/setSelected', [
    ['a', true, true],
    ['b', true, true],
    ['c', true, false],
  ])
  answers[updates] = ({ id }: { id: string }) => {
    if (id === 'b') throw new Failure('activity.not_saved', 'activities.confirmedMeanwhile')
  }
  expect(await save()).toEqual({ changed: 2, of: 2 })
  const proposals = callsOf(updates).map(call => (call as { proposals?: string[] }).proposals)
  expect(proposals).toEqual([['a'], ['b'], undefined])
  await vi.waitUntil(() => feedback.mock.calls.length)
  expect(feedback).toHaveBeenLastCalledWith('activities.bulk.skipped', expect.any(Number), expect.anything())
})
