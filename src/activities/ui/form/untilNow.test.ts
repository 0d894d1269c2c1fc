// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { localInstant } from '../../../core/data/dates.ts'
import { startMirror } from '../../../platform/documents/browser/mirror.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { holdInForm } from '../../store/waitingWorks.ts'
import { editedActivity } from '../editedActivity.ts'
import { useUntilNow } from './untilNow.ts'

/**
 * `vi.mock` is moved above the imports, so whatever its factory uses has to be hoisted with it.
 */
const changeOf = vi.hoisted(() => vi.fn())
// Some modules stay real, while user and connection are fixed. As `connected` is true, `placed`
// sets no timer: its waiting ends with an answer, a failure, a page put aside or the end of the
// scope.
vi.mock('../../../platform/browser.ts', async () => ({
  ...(await import('../../../platform/store/browser/answers.ts')),
  ...(await import('../../../platform/store/browser/modules.ts')),
  ...(await import('../../../platform/forms/browser/latestAnswer.ts')),
  userId: () => 'jana',
  connected: () => true,
  changeOf,
}))
vi.mock('../../../widgets/offers.ts', () => ({}))
vi.mock('../../../shell/offers.ts', () => ({}))

const at = (time: string) => localInstant('2026-05-04', time)
/**
 * The present is 15:00 in most tests. So `jana` has nothing written down, `petr` was free from
 * 14:00, and `tomas` is still busy, as his work lasts until 17:00.
 */
const written: Record<string, string[]> = { jana: [], petr: ['07:00', '14:00'], tomas: ['07:00', '17:00'] }
/**
 * Stands in for the component that would own the watchers. They look at the one shared edited
 * activity, so those of a former test have to be stopped before the next one changes it.
 */
let scope = effectScope(true)
beforeEach(() => {
  scope = effectScope(true)
  // Only `Date` is faked: `settled` waits for a real `setTimeout` and would hang otherwise.
  vi.useFakeTimers({ now: at('15:00'), toFake: ['Date'] })
  startMirror()
  freshStores({ activitiesStore })
  setRoad(async (_, [asked]) => {
    const [driver_id = ''] = (asked as { activityPeople: string[] }).activityPeople
    const [from_date, to_date] = written[driver_id]!.map(at)
    return from_date ? [{ driver_id, from_date, to_date }] : []
  })
  // Vitest runs the returned function after the test.
  return () => {
    scope.stop()
    vi.useRealTimers()
  }
})
/**
 * A timer comes after the promises that are already resolved, so the answers and the watchers
 * behind them have run by then.
 */
const settled = () => new Promise(resolve => setTimeout(resolve))

// His work ended at 15:00, which is now, so a start behind it leaves no length to offer. Without a
// named driver the morning is offered all the same, since a colleague may be named later.
test.each([
  ['and may write it down for a colleague gets the morning', undefined, at('07:00')],
  ['and is its driver gets no times', 'jana', undefined],
])('whoever was busy until now %s', async (_, driver_id, start) => {
  setRoad(async () => [{ driver_id: 'jana', from_date: at('07:00'), to_date: at('15:00') }])
  const now = { from_date: at('15:00'), to_date: at('15:00') }
  Object.assign(editedActivity(), { activity_type: 'tilling', ...now, done: true, driver_id })
  const { offered } = scope.run(() => useUntilNow(() => true, vi.fn()))!
  await settled()
  expect(offered.value).toEqual(start)
})

// A told beginning of 08:00 is offered itself. One at 16:00 lies ahead of now, and once an end is
// told nothing is offered, so these two rows stop before the tap.
test.each([
  ['its beginning', 'begin', '08:00', ['08:00', '15:00']],
  ['its beginning, which is still to come', 'begin', '16:00', undefined],
  ['an end that leaves it without a length', 'end', '05:30', undefined],
] as const)('of a work of which somebody has told %s the one tap takes nothing back', async (_, name, time, times) => {
  const now = { from_date: at('15:00'), to_date: at('15:00') }
  Object.assign(editedActivity(), { activity_type: 'tilling', ...now, done: true, driver_id: 'petr' })
  const { offered, endNow, tell } = scope.run(() => useUntilNow(() => true, vi.fn()))!
  tell(name, at(time))
  await settled()
  expect(offered.value).toEqual(times && at(times[0]))
  if (!offered.value) return
  // With a beginning told, the tap tells the end too instead of filling in a guess. So 08:00
  // stays, though it overlaps the hours of `petr` and the driver changes afterwards.
  endNow(offered.value)
  editedActivity().driver_id = 'jana'
  await settled()
  expect(editedActivity()).toMatchObject({ from_date: at(times![0]), to_date: at(times![1]) })
})

// The tap is made while no driver is named, so the hours go by those of `jana`: 07:00 to 15:00. A
// new driver moves the start as long as both times are still the ones filled in, which a typed
// 06:30 ends.
test.each([
  ['begins where the driver ended his last work', ['petr'], undefined, '14:00'],
  ['begins in the morning again for another one', ['petr', 'jana'], undefined, '07:00'],
  ['stays for whoever was busy all the time', ['tomas'], undefined, '07:00'],
  ['stays as typed', ['petr'], '06:30', '06:30'],
])('work until now %s', async (_, drivers, typed, start) => {
  Object.assign(editedActivity(), {
    activity_type: 'tilling',
    from_date: at('15:00'),
    to_date: at('15:00'),
    done: true,
  })
  let isUntimed = true
  const { offered, endNow } = scope.run(() => useUntilNow(() => isUntimed, vi.fn()))!
  await settled()
  endNow(offered.value!)
  // A plain variable, so no watcher notices this by itself. The new value is read when something
  // reactive beside it changes, such as the driver.
  isUntimed = false
  if (typed) editedActivity().from_date = at(typed)
  for (const driver of drivers) {
    editedActivity().driver_id = driver
    // Waits for the works of this driver before the next one is named. Otherwise the second row
    // would not show that a start that was moved once can move back.
    await settled()
  }
  expect(editedActivity()).toMatchObject({ from_date: at(start), to_date: at('15:00') })
})

test('two works on a field of which only the length is told lie behind each other, whoever did them', async () => {
  const land_areas = [{ land_area_id: 'here' }]
  const harvest = { activity_type: 'harvesting', land_areas, from_date: at('11:30'), to_date: at('15:00') }
  // The harvest belongs to `petr` alone, so the hours differ with the driver, though the field is
  // the same.
  setRoad(async (_, [asked]) => {
    const [driver_id] = (asked as { activityPeople: string[] }).activityPeople
    return driver_id === 'petr' ? [{ ...harvest, driver_id }] : []
  })
  const now = { from_date: at('15:00'), to_date: at('15:00') }
  Object.assign(editedActivity(), { activity_type: 'tilling', land_areas, ...now, done: true, driver_id: 'jana' })
  const { tell, placed } = scope.run(() => useUntilNow(() => true, vi.fn()))!
  await settled()
  // Two hours counted back from 15:00 are free for `jana`. For `petr` the harvest from 11:30 is in
  // the way, so his end there and begin at 09:30.
  tell('minutes', 120)
  expect(editedActivity()).toMatchObject({ from_date: at('13:00'), to_date: at('15:00') })
  // also once the first attempt to save it was refused
  await placed()
  editedActivity().driver_id = 'petr'
  await settled()
  expect(editedActivity()).toMatchObject({ from_date: at('09:30'), to_date: at('11:30') })
  // `placed` had fixed the times for `jana`. Naming `petr` lifted that, so her own hours come back
  // instead of his staying.
  editedActivity().driver_id = 'jana'
  await settled()
  expect(editedActivity()).toMatchObject({ from_date: at('13:00'), to_date: at('15:00') })
})

// The harvest lasted from 11:30 to 15:00. Fertilizing the same field follows it, 15:00 to 17:00;
// on another field the two hours go to 07:00. A harvest isn't put behind other works on its field,
// so it gets the morning too.
test.each([
  ['behind the harvest of its field', 'fertilizing', 'here', '15:00', '17:00'],
  ['in the morning, though he harvested elsewhere', 'fertilizing', 'elsewhere', '07:00', '09:00'],
  ['ahead of other work there, if it is a harvest', 'harvesting', 'here', '07:00', '09:00'],
])('work of yesterday of which only the length is told was done %s', async (_, activity_type, field, start, end) => {
  const yesterday = (time: string) => localInstant('2026-05-03', time)
  const other = { activity_type: 'harvesting', land_areas: [{ land_area_id: field }], driver_id: 'jana' }
  setRoad(async () => [{ ...other, from_date: yesterday('11:30'), to_date: yesterday('15:00') }])
  // The form was opened with 20:00 for both times. That tells the day, not the hours, so nothing
  // of it is left in the result.
  const opened = { from_date: yesterday('20:00'), to_date: yesterday('20:00') }
  const land_areas = [{ land_area_id: 'here' }]
  Object.assign(editedActivity(), { activity_type, land_areas, ...opened, done: true, driver_id: 'jana' })
  const { tell } = scope.run(() => useUntilNow(() => true, vi.fn()))!
  await settled()
  tell('minutes', 120)
  expect(editedActivity()).toMatchObject({ from_date: yesterday(start), to_date: yesterday(end) })
})

// The type in a row is that of the other works; the edited one stays tilling. Drives of 8 and 6
// minutes don't move its end, one of 130 minutes does, and carting does so even with 20 minutes.
test.each([
  ['until now, though he drove to its field and back', 'transport', ['12:30–12:38', '14:20–14:26'], '15:00'],
  ['before a drive of hours', 'transport', ['12:00–14:10'], '12:00'],
  ['before the grain that he carted since', 'moving', ['14:35–14:55'], '14:35'],
])('work of which only the length is told was done %s', async (_, activity_type, spans, end) => {
  const others = spans.map(span => span.split('–').map(at))
  setRoad(async () => others.map(([from_date, to_date]) => ({ activity_type, driver_id: 'jana', from_date, to_date })))
  const now = { from_date: at('15:00'), to_date: at('15:00') }
  Object.assign(editedActivity(), { activity_type: 'tilling', ...now, done: true, driver_id: 'jana' })
  const { tell } = scope.run(() => useUntilNow(() => true, vi.fn()))!
  // Told before the answer is there, so the hours are first counted back from 15:00 and then moved
  // by the watcher.
  tell('minutes', 180)
  await settled()
  expect(editedActivity().to_date).toEqual(at(end))
})

// Both rows have the same hours and the same `length_told`, and two hours back from 15:00 overlap
// them. What differs is whether `jana` drove herself or helped: only as a helper is she held to
// 12:00.
test.each([
  ['now, before which she did what she had told so', { driver_id: 'jana' }, '15:00'],
  ['before what she has helped a colleague with', { driver_id: 'petr', coworkers: ['jana'] }, '12:00'],
])('work of today of which only the length is told has ended %s', async (_, people, end) => {
  const hours = { from_date: at('12:00'), to_date: at('14:55'), length_told: at('14:55') }
  setRoad(async () => [{ _id: 'a', ...people, ...hours }])
  const now = { from_date: at('15:00'), to_date: at('15:00') }
  Object.assign(editedActivity(), { activity_type: 'tilling', ...now, done: true, driver_id: 'jana' })
  const { tell } = scope.run(() => useUntilNow(() => true, vi.fn()))!
  tell('minutes', 120)
  await settled()
  expect(editedActivity().to_date).toEqual(at(end))
})

// Ninety minutes fit neither behind 05:45 nor between the two works, which touch at 00:30. So the
// work goes before 22:00 and lands on the day before.
test('work that is moved behind a night shift stays there, and asks for nothing anew', async () => {
  vi.setSystemTime(at('05:52'))
  const night = [
    { from_date: localInstant('2026-05-03', '22:00'), to_date: at('00:30') },
    { from_date: at('00:30'), to_date: at('05:45') },
  ]
  const asked = vi.fn()
  setRoad(async (_, [given]) => {
    asked(given)
    const { from, to } = given as { from: Date; to: Date }
    // Answers by the days asked for, as a server would: a question that doesn't reach back to
    // 22:00 would miss the first half of the night.
    return night.filter(({ from_date }) => from_date >= from && from_date <= to)
  })
  const now = { from_date: at('05:52'), to_date: at('05:52') }
  Object.assign(editedActivity(), { activity_type: 'tilling', ...now, done: true, driver_id: 'jana' })
  const { tell } = scope.run(() => useUntilNow(() => true, vi.fn()))!
  await settled()
  tell('minutes', 90)
  await settled()
  const evening = ['20:30', '22:00'].map(time => localInstant('2026-05-03', time))
  expect(editedActivity()).toMatchObject({ from_date: evening[0], to_date: evening[1] })
  // The work now has the date of the day before. Which days are asked for goes by what was told,
  // not by the moved times, else each move could ask again.
  expect(asked).toHaveBeenCalledOnce()
})

test('work that is being saved is not moved ahead of itself', async () => {
  let answer = (_: object[]) => {}
  setRoad(() => new Promise(given => (answer = given)))
  const now = { from_date: at('15:00'), to_date: at('15:00') }
  Object.assign(editedActivity(), { activity_type: 'tilling', ...now, done: true, driver_id: 'jana' })
  const { tell } = scope.run(() => useUntilNow(() => true, vi.fn()))!
  tell('minutes', 120)
  // The question has to be on its way first: until then `answer` is the empty function from above.
  await settled()
  changeOf.mockReturnValue({ written: ['own'] })
  holdInForm(Promise.resolve())
  // after a lost link the question is put once more, and the server has the work by then
  answer([
    { _id: 'own', driver_id: 'jana', from_date: at('13:00'), to_date: at('15:00') },
    { _id: 'other', driver_id: 'jana', from_date: at('14:00'), to_date: at('15:00') },
  ])
  await settled()
  // Of the two answered works just `other` counts, so the end moves to 14:00. If `own` counted as
  // well, its hours from 13:00 would push the work further ahead.
  expect(editedActivity()).toMatchObject({ from_date: at('12:00'), to_date: at('14:00') })
})

// Forty minutes are shown as 14:20 to 15:00 at first. The late answer has 14:00 to 15:00 taken,
// which moves them to 13:20, unless the page was put aside before.
test.each([
  ['is moved beside them first', false, '13:20', '14:00'],
  ['is stored as it is shown where the page may end, and stays so', true, '14:20', '15:00'],
])('work that is saved before anybody knows of the others %s', async (_, isPutAside, start, end) => {
  let answer = (_: object[]) => {}
  setRoad(() => new Promise(given => (answer = given)))
  const now = { from_date: at('15:00'), to_date: at('15:00') }
  Object.assign(editedActivity(), { activity_type: 'tilling', ...now, done: true, driver_id: 'jana' })
  const { tell, placed } = scope.run(() => useUntilNow(() => true, vi.fn()))!
  tell('minutes', 40)
  // Not awaited here: it waits for the answer that is given further down, and the test would hang.
  const placing = placed()
  if (isPutAside) {
    // `placed` listens from its first synchronous part on, so the event already reaches it. Its
    // waiting ends without an answer, and from then on the times are held for this person.
    document.dispatchEvent(new Event('visibilitychange'))
    await placing
  }
  answer([{ driver_id: 'jana', from_date: at('14:00'), to_date: at('15:00') }])
  await placing
  await settled()
  expect(editedActivity()).toMatchObject({ from_date: at(start), to_date: at(end) })
})
