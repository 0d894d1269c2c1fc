/*
 * Runs usePlan without a component and checks to whom a plan belongs and what a slip of the done
 * switch leaves behind. The cases go through planned, which fills the shared edited activity,
 * starts the plan in an effect scope and takes the steps one after another. The outcome is read
 * from that activity and from plannedFor. The scope is renewed before each test and stopped after
 * it, since watches left running would go on changing the work of the next test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { effectScope, nextTick } from 'vue'
import { startMirror } from '../../../platform/documents/browser/mirror.ts'
import { freshStores } from '../../../platform/testing/browser/freshStores.ts'
import activitiesStore from '../../store/activitiesStore.ts'
import type { WorkingCopy } from '../../store/workingCopy.ts'
import { editedActivity } from '../editedActivity.ts'
import { usePlan } from './plan.ts'

// The parts that the plan needs are brought together without the rest of the platform, and the
// user is fixed as jana, to whom a plan falls when it names no doer.
vi.mock('../../../platform/browser.ts', async () => ({
  ...(await import('../../../platform/store/browser/answers.ts')),
  ...(await import('../../../platform/store/browser/modules.ts')),
  ...(await import('../../../platform/forms/browser/latestAnswer.ts')),
  userId: () => 'jana',
}))
vi.mock('../../../widgets/offers.ts', () => ({}))
vi.mock('../../../shell/offers.ts', () => ({}))

type Plan = ReturnType<typeof usePlan>
const drivenBy = (driver_id: string) => () => void Object.assign(editedActivity(), { driver_id })
const givenTo = (people: string[]) => (plan: Plan) => void (plan.assignees.value = people)
const toggle = (plan: Plan) => plan.toggle()

async function planned(work: WorkingCopy, steps: ((plan: Plan) => void)[]) {
  // The work is filled in before usePlan runs. Its watches aren't immediate, so they take these
  // values as the start and not as a change.
  Object.assign(editedActivity(), work)
  const plan = scope.run(() => usePlan(() => false))!
  for (const step of steps) {
    step(plan)
    // Vue gathers changes until the next tick. Without this wait, several steps would reach the
    // watches as one.
    await nextTick()
  }
  return plan
}
let scope = effectScope(true)
beforeEach(() => {
  scope = effectScope(true)
  startMirror()
  freshStores({ activitiesStore })
  return () => scope.stop()
})

// The last column is plannedFor, undefined where the form itself filled in the doer. Choosing jana
// and tomas gives tomas alone, because the first colleague chosen takes the place of the writer.
test.each([
  ['whoever writes it down', [toggle], ['jana'], undefined],
  ['its driver, and the next one', [drivenBy('tomas'), toggle, drivenBy('petr')], ['petr'], undefined],
  ['the colleague it was given to', [toggle, givenTo(['jana', 'tomas'])], ['tomas'], ['tomas']],
  ['him also when another drives', [toggle, givenTo(['tomas']), drivenBy('petr')], ['tomas'], ['tomas']],
  ['him also when he drives', [toggle, givenTo(['tomas']), drivenBy('tomas')], ['tomas'], ['tomas']],
  ['him also after a slip', [toggle, givenTo(['tomas']), toggle, toggle], ['tomas'], ['tomas']],
])('a plan belongs to %s', async (_, steps, people, chosen) => {
  const plan = await planned({}, steps)
  expect([editedActivity().assignees, plan.plannedFor.value]).toEqual([people, chosen])
})

// While the work counts as done, tomas is both driver and assignee, which looks like a name that
// was filled in. The first toggle marks him as chosen, so that removing the driver doesn't hand
// the plan to jana.
test('a colleague keeps his plan after a slip, though he stood there as its driver meanwhile', async () => {
  const steps = [toggle, drivenBy('tomas'), toggle, drivenBy('')]
  await planned({ _id: 'a', done: false, assignees: ['tomas'] }, steps)
  expect(editedActivity().assignees).toEqual(['tomas'])
})

test('a plan without a day has none after a slip either', async () => {
  await planned({ _id: 'a', done: false, assignees: ['tomas'] }, [toggle, toggle])
  expect(editedActivity()).toMatchObject({ done: false, assignees: ['tomas'], deadline: undefined })
})

test('work that was done is as it was once somebody has taken it for a plan by a slip', async () => {
  const done = { _id: 'a', done: true, assignees: undefined, deadline: undefined }
  await planned(done, [toggle, toggle])
  expect(editedActivity()).toMatchObject(done)
})

// Months count from 0, so this is 4 May. The switch to a plan drops 15:20 and leaves midnight.
test('a plan for a day has no hour of its own', async () => {
  const [now, day] = [new Date(2026, 4, 4, 15, 20), new Date(2026, 4, 4)]
  await planned({ done: true, from_date: now, to_date: now }, [toggle])
  expect(editedActivity()).toMatchObject({ done: false, from_date: day, to_date: day })
})
