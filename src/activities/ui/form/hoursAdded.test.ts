// @vitest-environment jsdom
import { enableAutoUnmount, flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { localInstant } from '../../../core/data/dates.ts'
import { act, startMirror, stateOf } from '../../../platform/browser.ts'
import { copy } from '../../../platform/data.ts'
import { setRoad } from '../../../platform/methods/method.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import { kit } from '../../../widgets/testing.ts'
import { nextHarvest } from '../../data/dividedWork.ts'
import { timesTold, toldSoFar, withFact } from '../../data/toldTime.ts'
import { toMinute } from '../../data/workTime.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { began } from '../../store/edits.ts'
import { editedActivity } from '../editedActivity.ts'
import FormActivityWork from './FormActivityWork.vue'
import { usePlan } from './plan.ts'

/** Today's, unless another day stands before the time. */
const at = (text: string) => {
  // Reversing puts the time first whether or not a day is given: '04-30 18:30' yields '18:30' and
  // '04-30', and '15:00' alone falls back to 05-04.
  const [time = '', day = '05-04'] = text.split(' ').reverse()
  return localInstant(`2026-${day}`, time)
}
// forms share the work that is edited
enableAutoUnmount(afterEach)
// jsdom has no matchMedia, so a stub answers that every query matches. Date alone is faked, which
// holds the clock at 15:00 while real timers still let promises be flushed. Vitest runs the
// returned function as the cleanup after each test.
beforeEach(() => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  vi.useFakeTimers({ now: at('15:00'), toFake: ['Date'] })
  return () => void vi.useRealTimers()
})

// The columns are the id, the times before and the times after four hours are typed. Another work
// of the driver fills 12:00 to 15:00. A work from 10:00 would last until 14:00 and run into it, so
// it moves back to 08:00 and ends at 12:00. The plan from 22:00 to 01:00 keeps its beginning and
// ends at 02:00, on the next day.
test.each([
  ['a new work lie before the other', undefined, ['15:00', '15:00'], ['08:00', '12:00']],
  ['a work that was stored without them do too', 'own', ['14:59', '14:59'], ['08:00', '12:00']],
  ['a work that had some begin where it began', 'own', ['08:00', '09:00'], ['08:00', '12:00']],
  ['a work that would go on during the other begin earlier', 'own', ['10:00', '12:00'], ['08:00', '12:00']],
  [
    'a work that was written down earlier lie before that',
    'own',
    ['04-30 18:30', '04-30 18:30'],
    ['04-30 14:30', '04-30 18:30'],
  ],
  [
    'a plan of an earlier day begin where it began',
    'plan',
    ['04-30 18:30', '04-30 18:30'],
    ['04-30 18:30', '04-30 22:30'],
  ],
  ['a plan of an earlier night do too', 'plan', ['04-30 21:00', '04-30 21:00'], ['04-30 21:00', '05-01 01:00']],
  ['a plan that was to go on into the night do so', undefined, ['05-03 22:00', '01:00'], ['05-03 22:00', '02:00']],
])('hours that are typed for %s', async (_, _id, before, after) => {
  startMirror()
  freshStores({ activitiesStore })
  setRoad(async () => [{ _id: 'other', driver_id: 'jana', from_date: at('12:00'), to_date: at('15:00') }])
  const [from_date, to_date] = before.map(at)
  Object.assign(editedActivity(), { _id, activity_type: 'tilling', done: true, driver_id: 'jana', from_date, to_date })
  // What was stored is told apart from what is edited: a new work has no such record, and the id
  // 'plan' makes one that wasn't done yet.
  stateOf('activitiesStore').began = _id ? began({ done: _id === 'own', created: from_date }) : undefined
  const form = mount(FormActivityWork, { props: { justTimes: true }, global: { plugins: [kit()] } })
  // The lengths on the way to the last one are taken too. The final times must come out as if 4:00
  // had been typed at once, so no earlier entry may shift the point from which they are counted.
  for (const typed of ['10', '1', '4:00']) await form.get('input[inputmode=numeric]').setValue(typed)
  await flushPromises()
  expect(editedActivity()).toMatchObject({ from_date: at(after[0]!), to_date: at(after[1]!) })
})

/**
 * This moves the faked Date on without letting real time pass. It returns a function, like the
 * other steps, so that it runs in its turn and not while the table is built.
 */
const wait = (seconds: number) => () => void vi.setSystemTime(Date.now() + seconds * 1000)
const type = (length: string) => (form: VueWrapper) => form.get('input[inputmode=numeric]').setValue(length)
/**
 * The first button found is the one that the test's own template puts ahead of the form, and it
 * calls toggle.
 */
const tick = (form: VueWrapper) => form.get('button').trigger('click')
/** The page begins anew, and has what was typed only once its form is there. */
async function reload() {
  // The work and its stored state are copied before the store is cleared, and handed back once the
  // form has reacted to an empty one. Without the flush between, both changes could reach the form
  // as one.
  const { activity, began } = copy(stateOf('activitiesStore'))
  void act('activitiesStore/clearActivity')
  await flushPromises()
  void act('activitiesStore/goOn', { activity, began })
}

/**
 * New work is recognised below by being this very array, not by equal times, so a row has to use
 * the constant itself.
 */
const [fresh, tomorrow] = [
  ['15:00', '15:00'],
  ['05-05 08:00', '05-05 12:00'],
]
const evening = ['04-30 21:00', '04-30 21:00']
// Two hours planned at 15:00 run until 17:00; once done, they end now and so began at 13:00. After
// 65 seconds now is 15:01:05, which gives 13:01 to 15:01. Typing the same length again after that
// wait leaves 13:00 to 15:00, as the end was settled the first time. Four hours from 21:00 end at
// 01:00, also when they are typed anew after the reload.
test.each([
  ['for a plan that turns out to be done', fresh, [tick, type('2'), wait(20), tick], ['13:00', '15:00']],
  ['for one that does a while later', fresh, [tick, type('2'), wait(65), tick], ['13:01', '15:01']],
  ['for one that is planned again', fresh, [tick, type('2'), wait(65), tick, tick], ['15:00', '17:00']],
  ['once a stored plan is done', tomorrow, [tick, type('4')], ['11:00', '15:00']],
  ['before a stored plan is done', tomorrow, [type('3'), tick], ['12:00', '15:00']],
  ['for a stored plan that is done by a slip', tomorrow, [type('3'), tick, tick], ['05-05 08:00', '05-05 11:00']],
  ['once more a while later', fresh, [type('2'), wait(65), type('2')], ['13:00', '15:00']],
  ['twice, with a reload between', evening, [tick, type('4'), reload, type('4')], ['04-30 21:00', '05-01 01:00']],
])('hours stay that are typed %s', async (_, times, steps, after) => {
  startMirror()
  freshStores({ activitiesStore })
  setRoad(async () => [])
  const [from_date, to_date] = times!.map(at)
  // Fresh work starts as done and without a stored state; the other rows start as stored plans.
  const isNew = times === fresh
  const work = { _id: isNew ? undefined : 'plan', activity_type: 'tilling', done: isNew, from_date, to_date }
  Object.assign(editedActivity(), work)
  stateOf('activitiesStore').began = isNew ? undefined : began(work)
  const form = mount(
    {
      components: { FormActivityWork },
      // What usePlan returns is exposed to the template, which is how the button gets at toggle.
      // Form and plan thus work on the same edited activity, and loading never holds the plan's
      // watches back.
      setup: () => usePlan(() => false),
      template: '<button @click="toggle" /><FormActivityWork just-times />',
    },
    { global: { plugins: [kit()] } },
  )
  // Each step settles before the next one, so that the watches see the changes one by one, as they
  // would from a person.
  for (const step of steps) {
    await step(form)
    await flushPromises()
  }
  const { from_date: start, to_date: end } = editedActivity()
  // Seconds are cut off before comparing: a wait of 65 seconds leaves five over, which the
  // expected times don't have.
  expect([start, end].map(time => toMinute(time!))).toEqual(after.map(at))
})

// Two hours from 14:00 end at 16:00, an hour ahead of the clock, and bring up the warning. From
// 13:15 they end at 15:15, and a quarter of an hour ahead is let pass.
test.each([
  ['an hour after now', '14:00', true],
  ['in a while, as somebody has rounded it up', '13:15', false],
])('done work whose begin and length make it end %s warns of it: %s', async (_, begin, warns) => {
  startMirror()
  freshStores({ activitiesStore })
  setRoad(async () => [])
  Object.assign(editedActivity(), {
    activity_type: 'tilling',
    done: true,
    from_date: at('15:00'),
    to_date: at('15:00'),
  })
  const form = mount(FormActivityWork, { props: { justTimes: true }, global: { plugins: [kit()] } })
  await type('2')(form)
  const start = form.get('.datetime-picker input')
  // setValue fires just an input event, so the change event that follows when a person leaves the
  // field is fired by hand.
  await start.setValue(begin)
  await start.trigger('change')
  // The length typed first is kept when the beginning moves: the end is two hours, in
  // milliseconds, after it.
  expect(editedActivity()).toMatchObject({ from_date: at(begin), to_date: new Date(+at(begin) + 2 * 3_600_000) })
  expect(form.find('.v-alert').exists()).toBe(warns)
})

test('a length that may be either of two is asked about, and nothing of its digits stays in the times', async () => {
  startMirror()
  freshStores({ activitiesStore })
  setRoad(async () => [])
  const now = { from_date: at('15:00'), to_date: at('15:00') }
  Object.assign(editedActivity(), { activity_type: 'tilling', done: true, ...now })
  const form = mount(FormActivityWork, { props: { justTimes: true }, global: { plugins: [kit()] } })
  // On the way to 120 the field holds 1 and then 12, which could each pass for a length. The times
  // must be back at 15:00 while the question is open.
  for (const typed of ['1', '12', '120']) await type(typed)(form)
  expect(form.text()).toContain('activities.form.whichLength')
  expect(editedActivity()).toMatchObject(now)
  // The leading zero settles it as one hour and twenty minutes: 15:00 less 1:20 is 13:40.
  await type('0120')(form)
  expect(editedActivity()).toMatchObject({ from_date: at('13:40'), to_date: at('15:00') })
})

// In the second row the beginning is typed without a day. 22:00 has to come before the end at 5:00
// on 3 May, so it falls on 2 May.
test.each([
  ['a stored one that began before midnight', ['01:00', '06:00'], '6:00', '3. 5. 22:00', ['05-03 22:00', '06:00']],
  ['a new one of an earlier night', fresh, '3. 5. 5:00', '22:00', ['05-02 22:00', '05-03 05:00']],
])('an end and then a beginning that are typed for %s', async (_, times, end, begin, after) => {
  startMirror()
  freshStores({ activitiesStore })
  setRoad(async () => [])
  const [from_date, to_date] = times!.map(at)
  const _id = times === fresh ? undefined : 'own'
  Object.assign(editedActivity(), { _id, activity_type: 'tilling', done: true, from_date, to_date })
  stateOf('activitiesStore').began = _id && began({ done: true, from_date, to_date })
  const form = mount(FormActivityWork, { props: { justTimes: true }, global: { plugins: [kit()] } })
  const [from, to] = form.findAll('.datetime-picker input')
  // The end goes first on purpose: the beginning is then read against an end that is already
  // there.
  for (const [input, text] of [
    [to!, end],
    [from!, begin],
  ] as const) {
    await input.setValue(text)
    await input.trigger('change')
  }
  expect(editedActivity()).toMatchObject({ from_date: at(after[0]!), to_date: at(after[1]!) })
})

// The first harvest ended at 12:00 on 3 May, so 120 minutes run from there until 14:00. That the
// record is created at 15:00 on the next day must not draw the times towards now.
test('another crop was harvested where the first had ended', () => {
  const { from_date, to_date } = nextHarvest({ from_date: at('05-03 08:00'), to_date: at('05-03 12:00') }, [])
  const next = { from_date, to_date }
  const told = withFact(toldSoFar(next, { created: at('15:00') }), ['minutes', 120], next)
  expect(timesTold(told, next)).toEqual({ from_date: at('05-03 12:00'), to_date: at('05-03 14:00') })
})
