import { expect, test } from 'vitest'
import { effectScope, nextTick, reactive } from 'vue'
import { useFilledIn } from './filledIn.ts'

const drivers: Record<string, string> = { zetor: 'tomas', fendt: 'jana', roller: '' }

/** A form in which each machine brings its driver. */
function form() {
  const work = reactive<{ machine?: string; driver?: string }>({})
  const settle = effectScope(true).run(() =>
    useFilledIn(
      () => drivers[work.machine ?? ''],
      () => work.driver,
      driver => (work.driver = driver),
    ),
  )
  return async (...choices: (typeof work)[]) => {
    for (const choice of choices) {
      if (choice.driver && choice.driver === work.driver) settle!()
      Object.assign(work, choice)
      await nextTick()
    }
    return work.driver
  }
}

test.each([
  ['comes with the machine', [{ machine: 'zetor' }], 'tomas'],
  ['follows another machine', [{ machine: 'zetor' }, { machine: 'fendt' }], 'jana'],
  [
    'follows it also when it is known only later whose it is',
    [{ machine: 'zetor' }, { machine: 'not known yet' }, { machine: 'fendt' }],
    'jana',
  ],
  ['goes again with a machine that nobody drives', [{ machine: 'zetor' }, { machine: 'roller' }], ''],
  ['stays as chosen with a machine that nobody drives', [{ driver: 'petr' }, { machine: 'roller' }], 'petr'],
  [
    'stays as chosen, whosever the machine is',
    [{ driver: 'tomas' }, { machine: 'zetor' }, { machine: 'fendt' }],
    'tomas',
  ],
  ['stays when he is picked once more', [{ machine: 'zetor' }, { driver: 'tomas' }, { machine: 'fendt' }], 'tomas'],
  ['stays as chosen afterwards', [{ machine: 'zetor' }, { driver: 'petr' }, { machine: 'fendt' }], 'petr'],
])('the driver %s', async (_, choices, driver) => {
  expect(await form()(...choices)).toBe(driver)
})
