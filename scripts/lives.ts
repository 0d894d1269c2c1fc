// npm run lives -- --minutes 30 --seed 7: plays random lives of a farm until one breaks a law, and prints it with its seed.
// With --areas eagri,fields only these have steps in them, so that their faults show sooner. With --phones two people write down
// and correct the same works in browsers that lose their signal.
import { parseArgs } from 'node:util'
import { tool } from './tools.ts'

const { values } = parseArgs({
  options: {
    minutes: { type: 'string', default: '5' },
    seed: { type: 'string', default: String(Math.floor(Date.now() / 1000)) },
    areas: { type: 'string' },
    phones: { type: 'boolean' },
  },
})
if (values.phones) {
  const { playPhones } = await import('../e2e/phones/run.ts')
  process.exit((await playPhones(Number(values.seed), Number(values.minutes))) ? 0 : 1)
}
const { code, output } = await tool(
  'lives',
  'vitest/vitest.mjs',
  ['run', '--project', 'unit', '--reporter', './scripts/reporter.ts', 'src/app/server/lives.test.ts'],
  { LIVES_SEED: values.seed, LIVES_MINUTES: values.minutes, ...(values.areas && { LIVES_AREAS: values.areas }) },
)
console.log(output.trim())
process.exit(code)
