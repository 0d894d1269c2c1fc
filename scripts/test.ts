// npm test: everything that has to hold, side by side; ends with "N passed, N failed".
import { spawnSync } from 'node:child_process'
import { globSync } from 'node:fs'
import { findChromium } from '../e2e/help/chromium.ts'
import { build, weights } from './build.ts'
import { type Outcome, root, sides, tool, types } from './tools.ts'

const started = Date.now()
let passed = 0
let failed = 0

function one(name: string, faults: string): void {
  if (faults) failed++
  else passed++
  console.log(faults ? `✗ ${name}\n${faults.trim()}\n` : `✓ ${name}`)
}

const whole = ({ name, code, output }: Outcome) => one(name, code === 0 ? '' : output || `ended with code ${code}`)

/** The reporter's last line has the counts; a run that died before it is a fault of its own. */
function counted({ name, code, output, seconds }: Outcome): void {
  const counts = /(\d+) passed, (\d+) failed\s*$/.exec(output)
  const [good, bad] = [Number(counts?.[1] ?? 0), Number(counts?.[2] ?? 0)]
  const died = code !== 0 && bad === 0
  passed += good
  failed += died ? 1 : bad
  console.log(bad || died ? `✗ ${name}\n${output.trim()}\n` : `✓ ${name}: ${good} passed (${seconds.toFixed()} s)`)
}

const vitest = (name: string, project: string, ...more: string[]) =>
  tool(name, 'vitest/vitest.mjs', ['run', '--project', project, '--reporter', './scripts/reporter.ts', ...more])

/** Debian's browser where there is none and we may install it. The bare one comes by itself: journeys can do without. */
function bringChromium(): void {
  if (findChromium() || process.getuid?.() !== 0) return
  console.log('Installing Chromium …')
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
  const install = ['install', '-qq', '-y', '--no-install-recommends']
  for (const args of [
    ['update', '-qq'],
    [...install, 'chromium'],
    [...install, 'chromium-headless-shell'],
  ]) {
    const { status, error, stderr } = spawnSync('apt-get', args, { env, encoding: 'utf8' })
    if (status !== 0) return console.log(`Chromium could not be installed: ${error?.message ?? stderr.trim()}`)
  }
}

async function page(): Promise<void> {
  const failure = await build()
  const { lines, faults } = failure ? { lines: [], faults: [failure] } : weights()
  one('build', faults.join('\n'))
  for (const line of lines) console.log(`  ${line}`)
}

/** So many files that fail together have a reason in common. */
const MOST_AGAIN = 4

/**
 * Where seven browsers and servers share a machine, a click now and then meets what is just being drawn anew. Whatever fails is
 * tried once more with the machine to itself; it is named all the same, and what fails again is a fault.
 */
async function journeys(): Promise<void> {
  if (!globSync('e2e/**/*.journey.ts', { cwd: root }).length) return
  const first = await vitest('journeys', 'journeys', '--maxWorkers=75%')
  // also those that a file tells after its last test, such as a page that never rests
  const faults = [...first.output.matchAll(/^✗ (e2e\/\S+\.journey\.ts)( > .*)?$/gm)]
  const files = [...new Set(faults.map(([, file]) => file!))]
  if (!files.length || files.length > MOST_AGAIN) return counted(first)
  // with what it says, or nobody would ever learn why
  console.log(`${first.output.replace(/\d+ passed, \d+ failed\s*$/, '')}Tried again:`)
  const again = await vitest('journeys', 'journeys', '--maxWorkers=1', ...files)
  if (again.code !== 0) return counted({ ...again, output: `${first.output}\n${again.output}` })
  const all = Number(/(\d+) passed, \d+ failed\s*$/.exec(first.output)?.[1]) + faults.length
  counted({ ...again, seconds: first.seconds + again.seconds, output: `${all} passed, 0 failed` })
}

bringChromium()
// close to the memory that it gets by itself it takes several times as long, and may fail
const memory = { NODE_OPTIONS: '--max-old-space-size=8192 --max-semi-space-size=64' }
const lint = tool('lint', 'eslint/bin/eslint.js', ['.', '--quiet'], memory).then(whole)
await Promise.all([
  page(),
  vitest('unit tests', 'unit').then(counted),
  tool('texts', '../scripts/texts.ts', []).then(whole),
  tool('uncalled functions', '../scripts/uncalled.ts', []).then(whole),
  ...sides.map(side => types(side).then(whole)),
])
// with the rest of the machine to themselves, browsers are quick and their times say something
await journeys()
await lint
console.log(`\n${((Date.now() - started) / 1000).toFixed()} s`)
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed ? 1 : 0)
