/*
 * Runs the three stores against a server made of `answers`, with no network. Before each test the
 * stores are fresh and `setRoad` leads the method calls to that table, which also writes them into
 * `calls`. Tests fill in the answers, act on a store by its full name, and then look at its state,
 * at the calls or at the feedback shown. A method without an entry fails, which is how failures
 * are tried out.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { setRoad } from '../../platform/methods/method.ts'
import { act, commit, getterOf, stateOf } from '../../platform/store/browser/modules.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import dynacropStore from '../../satellite/store/dynacropStore.ts'
import imageryStore from '../../satellite/store/imageryStore.ts'
import fieldsStore from './fieldsStore.ts'

/**
 * Hoisted, because `vi.mock` is moved above the imports and its factory could not reach an
 * ordinary constant.
 */
const feedback = vi.hoisted(() => vi.fn())
// The stores' own platform parts are real; just the text of a failure and the user are fixed, so
// that messages and ids can be compared.
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/fieldPaths.ts')),
  ...(await import('../../platform/store/browser/modules.ts')),
  ...(await import('../../platform/forms/browser/latestAnswer.ts')),
  failureText: (failure: Error) => failure.message,
  userId: () => 'jana',
}))
vi.mock('../../widgets/offers.ts', () => ({ feedback }))

/** What the server says to a method; a function gets the argument, and a missing answer is a failure. */
let answers: Record<string, unknown>
let calls: [name: string, argument: unknown][]
beforeEach(() => {
  freshStores({ dynacropStore, fieldsStore, imageryStore })
  answers = {}
  calls = []
  feedback.mockClear()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  setRoad(async ({ name }, [argument]) => {
    calls.push([name, argument])
    // Asks for the key, not the value: an entry of undefined is a proper answer of a method that
    // returns nothing.
    if (!(name in answers)) throw new Error('The server is away')
    const answer = answers[name]
    return typeof answer === 'function' ? (answer as (argument: unknown) => unknown)(argument) : answer
  })
})

const day = (text: string) => new Date(`${text}T10:00:00`)
const thisYear = new Date().getFullYear()

test('an answer counts only for the field that is still shown', async () => {
  const waiting: Record<string, (days: Date[]) => void> = {}
  answers = {
    Orvana_Dynacrop_SubscribeField: undefined,
    Orvana_Dynacrop_FetchFieldGeometry: undefined,
    Orvana_Dynacrop_FetchObservations: [],
    Orvana_Dynacrop_FetchValidObservations: ({ fieldId }: { fieldId: string }) =>
      new Promise(answer => (waiting[fieldId] = answer)),
  }
  // Both are begun before either has an answer, so the second field is the one shown when the
  // answers come.
  const [first, second] = ['first', 'second'].map(id => act('dynacropStore/setFieldId', id))
  await vi.waitUntil(() => waiting.second)
  waiting.second!([day('2024-05-02')])
  await second
  // The late answer has two days where the other had one, so it would show in the state. The
  // question mark is there because the first field may never have got as far as asking.
  waiting.first?.([day('2020-01-01'), day('2020-02-01')])
  await first
  expect(stateOf('dynacropStore').validObservations).toEqual([{ DATE: day('2024-05-02') }])
})

test('dates, pictures and selections of observations go together', async () => {
  const days = [`${thisYear - 2}-03-10`, `${thisYear - 1}-04-05`, `${thisYear}-01-02`].map(day)
  // The first picture is of last year's day, the other two share this year's, and the oldest day
  // has none.
  const pictures = ['/a.png', '/b.png', '/c.png'].map((PNG, i) => ({ DATE: days[i ? 2 : 1], PNG }))
  answers = { Orvana_Dynacrop_FetchValidObservations: days, Orvana_Dynacrop_FetchObservations: pictures }
  await act('dynacropStore/setFieldId') // no field, no change
  expect(calls).toEqual([])
  await act('dynacropStore/setFieldId', 'field')
  const state = stateOf('dynacropStore')
  expect(state.observationsFilters).toMatchObject({ dateFrom: days[1], dateTo: days[2] })
  expect(state.zonationFilters).toMatchObject({ dateFrom: days[2], dateTo: days[2] })
  // of two pictures of a day the first
  expect(state.validObservations.map(({ PNG }) => PNG)).toEqual([undefined, '/a.png', '/b.png'])

  // The place among the pictures, the place among the valid days, and the day itself: they have to
  // move together.
  const selected = () => [state.selectedObservation, state.selectedValidObservation, state.selectedDate]
  await act('dynacropStore/decrementSelectedObservation')
  expect(selected()).toEqual([2, 2, days[2]])
  await act('dynacropStore/setSelectedObservation', 0)
  expect(getterOf('dynacropStore/selectedObservationObj')).toEqual(pictures[0])
  // Before the first picture comes the last: from 0 it goes to 2, the third of three.
  await act('dynacropStore/decrementSelectedObservation')
  expect(selected()).toEqual([2, 2, days[2]])
  // No observation is of that 1 January, so the nearest day, 10 March, is taken. It has no
  // picture, hence null beside the 0.
  await act('dynacropStore/setSelectedDate', day(`${thisYear - 2}-01-01`))
  expect(selected()).toEqual([null, 0, days[0]])
  await act('dynacropStore/deselectObservation')
  expect(selected()).toEqual([null, null, null])
})

test('a new amount of nitrogen is saved, shown and asked for again', async () => {
  const change = (nitrogen: string) => act('imageryStore/changeNitrogen', { fieldId: 'field', nitrogen })
  // Refused before anything is sent, so the calls stay empty.
  await change('-5')
  expect(calls).toEqual([])
  expect(feedback).toHaveBeenLastCalledWith(expect.stringContaining('hMinErr'), 5000)
  // No answers are set yet, so saving fails, and the user is told so.
  await change('120')
  expect(feedback).toHaveBeenLastCalledWith(expect.stringContaining('cantChange'), 5000)
  // The order of these entries matters: the calls are compared with it below, as saving comes
  // first, then reading back, then the new imagery.
  answers = {
    Orvana_Vultus_ChangeNitrogen: undefined,
    Orvana_Vultus_GetLastNitrogenSubscription: { v: { nitrogen: 120 } },
    Orvana_Vultus_UpdateImagery: {},
  }
  // Forgets what the failed attempt had asked.
  calls = []
  await change('120')
  expect(calls.map(([name]) => name)).toEqual(Object.keys(answers))
  expect(feedback).toHaveBeenLastCalledWith('common.feedbacks.saved', 5000)
  expect(stateOf('imageryStore')).toMatchObject({
    lastNitrogenSubscription: { v: { nitrogen: 120 } },
    savingNitrogen: false,
  })
})

test('the list of fields keeps its settings and what it was told last', async () => {
  const state = stateOf('fieldsStore')
  commit('fieldsStore/setArchive', true)
  expect(state).toMatchObject({ loading: false, filters: { archived: true } })
  commit('fieldsStore/setSearch', 'lán')
  expect(state).toMatchObject({ loading: true, filters: { search: 'lán' } })

  answers = { Orvana_FieldsSettings_GetSettings: undefined, Orvana_FieldsSettings_SubmitSettings: undefined }
  // Chosen on the page but not stored: the empty answer that follows must not set it back.
  commit('fieldsStore/updateField', { path: 'defaultSort', value: 'landAreaAsc' })
  await act('fieldsStore/getSettings')
  expect(state.defaultSort).toBe('landAreaAsc')
  // Stored settings without a sort do replace it, with `sizeDesc`.
  answers.Orvana_FieldsSettings_GetSettings = { showTable: true }
  await act('fieldsStore/getSettings')
  expect(state).toMatchObject({ showTable: true, defaultSort: 'sizeDesc' })
  await act('fieldsStore/updateSettings', { showTable: false })
  expect(calls.at(-1)).toEqual(['Orvana_FieldsSettings_SubmitSettings', { _id: 'jana', showTable: false }])

  // The action does not throw, and the list stays as it was.
  await act('fieldsStore/setFields', { search: 'lán' }) // fails
  expect(state.fields).toEqual({})
  answers.Orvana_Fields_GetFieldsFilteredList = { fields: [{ _id: 'a' }], allCount: 1 }
  await act('fieldsStore/setFields', {})
  expect(state.fields).toEqual(answers.Orvana_Fields_GetFieldsFilteredList)
})
