// @vitest-environment jsdom
import { effectScope, nextTick, ref, watch } from 'vue'
import { expect, test, vi } from 'vitest'
import { Failure } from '../../data.ts'
import { latest, useAnswer } from './latestAnswer.ts'

/**
 * A timer fires only after the promise callbacks already waiting, so answers and the updates they
 * set off are through by then.
 */
const settled = () => new Promise(resolve => setTimeout(resolve))

/** A question whose answers come when the test says so. */
function server() {
  const asked: { question: string; answer(given: string): void; refuse(failure: unknown): void }[] = []
  // The executor runs at once, so the entry is in `asked` as soon as `ask` returns.
  const ask = (question: string) =>
    new Promise<string>((answer, refuse) => void asked.push({ question, answer, refuse }))
  return { asked, ask }
}

test('a late answer to an older question changes nothing, whether it is good or bad', async () => {
  const { asked, ask } = server()
  const list = latest()
  const taken: string[] = []
  const results = ['wheat', 'barley', 'oats'].map(crop => list(ask(crop), answer => taken.push(answer)))
  asked[2]!.answer('oats')
  expect(await results[2]).toBe(true)
  asked[0]!.answer('wheat')
  // `list` catches this refusal itself and gives false; if it passed the rejection on,
  // `Promise.all` below would throw.
  asked[1]!.refuse(new Failure(500, 'late'))
  expect(await Promise.all(results)).toEqual([false, false, true])
  expect(taken).toEqual(['oats'])
  expect(list.state).toEqual({ ready: true })
})

test('a component asks anew when its question changes, shows why there is no answer, and may ask once more', async () => {
  const { asked, ask } = server()
  const crop = ref<string | undefined>('wheat')
  // The detached scope stands for a component: `useAnswer` registers its clean-up there, and its
  // effect runs within the call, so `asked[0]` exists already.
  const answer = effectScope(true).run(() => useAnswer(() => (crop.value ? ask(crop.value) : undefined)))!
  expect(answer.state).toEqual({ ready: false })
  asked[0]!.answer('12 ha')
  await settled()
  expect([answer.value, answer.state]).toEqual(['12 ha', { ready: true }])

  crop.value = 'barley'
  await nextTick()
  expect([answer.value, answer.state]).toEqual(['12 ha', { ready: false }])
  const failure = new Failure(601, 'common.unauthorized')
  asked[1]!.refuse(failure)
  await settled()
  expect(answer.state).toEqual({ ready: false, failure })

  answer.ask()
  await nextTick()
  expect(answer.state).toEqual({ ready: false })
  asked[2]!.answer('3 ha')
  await settled()
  expect(answer.value).toBe('3 ha')

  crop.value = undefined
  await nextTick()
  expect([answer.value, answer.state]).toEqual([undefined, { ready: false }])
  expect(asked.map(({ question }) => question)).toEqual(['wheat', 'barley', 'barley'])
})

test('what a page asked ends with it', async () => {
  const { asked, ask } = server()
  const list = latest()
  const taken: string[] = []
  const page = effectScope(true)
  const result = page.run(() => list(ask('wheat'), answer => taken.push(answer)))
  // The question was asked inside this scope, so its end raises the count that the late answer is
  // compared with.
  page.stop()
  asked[0]!.answer('12 ha')
  expect(await result).toBe(false)
  expect(taken).toEqual([])
})

test('a question that its own answer changes comes to an end, is complained of, and is asked again once somebody types', async () => {
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {})
  const [typed, start] = [ref(1), ref(0)]
  const asked: number[] = []
  effectScope(true).run(() => {
    const work = useAnswer(() => {
      // Were the circle never broken, the 500th question would give undefined, so the test fails
      // instead of hanging.
      asked.push(typed.value)
      // as the device answers, without a pause in which the page could do anything else
      return asked.length < 500 ? Promise.resolve({ begins: start.value + typed.value }) : undefined
    })
    // Closes the circle: with 1 typed, the answers begin at 1, 2, 3, and each moves `start`, which
    // the question reads.
    watch(
      () => work.value,
      found => (start.value = found?.begins ?? 0),
    )
  })
  await settled()
  const before = asked.length
  // The first question counts as turn 0 and the tenth repetition is the last, which makes 11.
  expect(before).toBeLessThan(20)
  expect(complaint).toHaveBeenCalledOnce()
  // No answer is settling now, so the count starts at 0 again and 11 more follow, 22 in all.
  typed.value = 2
  await settled()
  expect(asked[before]).toBe(2)
  expect(asked.length).toBeLessThan(40)
  complaint.mockRestore()
})
