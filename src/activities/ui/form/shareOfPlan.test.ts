/*
 * Runs the watcher that scales a plan's amounts on a store filled by hand, without any form on a
 * page. Each case starts from the same stored plan, changes the edited activity step by step, then
 * checks what stands in the form and which dose would be sent as an edit. A dose of 800 is sent or
 * left out depending on how it came to stand there: typed by the user it goes out, as the
 * untouched plan it doesn't.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { startMirror } from '../../../platform/documents/browser/mirror.ts'
import { stateOf } from '../../../platform/browser.ts'
import { copy } from '../../../platform/data.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import type { Activity } from '../../data/activities.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import { began, editsOf, withNews } from '../../store/edits.ts'
import { editedActivity } from '../editedActivity.ts'
import { useShareOfPlan } from './shareOfPlan.ts'

vi.mock('../../../platform/browser.ts', async () => ({
  ...(await import('../../../platform/store/browser/answers.ts')),
  ...(await import('../../../platform/store/browser/modules.ts')),
  ...(await import('../../../platform/forms/browser/latestAnswer.ts')),
  // The watcher dispatches a recomputation of nutrients once it has written new amounts; no case
  // here looks at its result.
  act: () => undefined,
}))
vi.mock('../../../widgets/offers.ts', () => ({}))
vi.mock('../../../shell/offers.ts', () => ({}))

const on = (fields: string) => [...fields].map(land_area_id => ({ land_area_id, covered_area: 2 }))
/**
 * Four fields of 2 ha each. The 800 kg of urea and the price of 400 are totals, so one field alone
 * gets 200 kg and 100; nitrate is dosed per hectare and stays at 100 in each case.
 */
const plan = {
  _id: 'plan',
  activity_type: 'fertilizing',
  done: false,
  price: 400,
  land_areas: on('abcd'),
  inputs: [
    { id: 'urea', input_type: 'fertilizer', dose: 800, dose_unit: 'kg' },
    { id: 'nitrate', input_type: 'fertilizer', dose: 100, dose_unit: 'kg/ha' },
  ],
} as Activity

beforeEach(() => {
  startMirror()
  freshStores({ activitiesStore })
})

const kept = (fields: string) => () => void (editedActivity().land_areas = on(fields))
const done = (isDone: boolean) => () => void (editedActivity().done = isDone)
/** A colleague has done so meanwhile, and what stands in the form is to hold. */
const changed = (dose: number) => () => {
  const store = stateOf('activitiesStore')
  const inputs = [{ ...plan.inputs![0]!, dose }, plan.inputs![1]!]
  // With another stored plan in `began` the watcher returns before it follows, so the form still
  // says 800 though the plan now says 600.
  store.began = withNews(store.began!, { inputs }).from
}
const used = (dose: number) => () => void (editedActivity().inputs![0]!.dose = dose)

test.each([
  ['all of it', [done(true)], 800, 400, undefined],
  ['a part of it', [kept('a'), done(true)], 200, 100, 200],
  ['more of it after all', [done(true), kept('a'), kept('abc')], 600, 300, 600],
  ['all of it after all', [done(true), kept('a'), kept('abcd')], 800, 400, undefined],
  ['a part of it, and says how much he has used', [kept('a'), done(true), used(250), kept('ab')], 250, 200, 250],
  ['a part of it, which took all there was', [kept('a'), done(true), used(800)], 800, 100, 800],
  ['all of it, as it was before a colleague changed it,', [done(true), changed(600)], 800, 400, 800],
  ['nothing, but leaves fields out', [kept('a')], 800, 400, undefined],
])('whoever has done %s of a plan reads what is stored', async (_, steps, dose, price, sent) => {
  const store = stateOf('activitiesStore')
  store.began = began(plan)
  store.activity = copy(store.began.form)
  effectScope(true).run(() => useShareOfPlan(() => false))
  for (const step of steps) {
    step()
    // Lets the watcher run between steps. Otherwise they would reach it as one change, and the
    // shares in between would never stand in the form.
    await nextTick()
  }
  expect(editedActivity()).toMatchObject({ price, inputs: [{ dose }, { dose: 100 }] })
  const edits = editsOf(store.began, editedActivity()) as Partial<Activity>
  expect(edits.inputs?.[0]?.dose).toBe(sent)
  // it names none that the plan didn't have
  expect(edits).not.toHaveProperty('water')
})
