/*
 * Checks that calls of `run` made during a run are merged into a single repeat, and that a
 * rejected run neither stops that repeat nor leaves `busy` set.
 */
import { expect, test, vi } from 'vitest'
import { oneAtATime } from './oneAtATime.ts'

test('what is asked during a run is done once more after it, also after a failure', async () => {
  const complained = vi.spyOn(console, 'error').mockImplementation(() => {})
  // Each started run puts its own settler here, so the test decides when and how it ends.
  const ends: ((failed: boolean) => void)[] = []
  const work = vi.fn(() => new Promise<void>((done, fail) => ends.push(failed => (failed ? fail() : done()))))
  const { run, busy } = oneAtATime(work)
  const all = run()
  void run()
  void run()
  expect(work).toHaveBeenCalledTimes(1)
  ends[0]!(true)
  await vi.waitFor(() => expect(work).toHaveBeenCalledTimes(2))
  expect(busy.value).toBe(true)
  ends[1]!(false)
  await all
  expect([work.mock.calls.length, busy.value]).toEqual([2, false])
  complained.mockRestore()
})
