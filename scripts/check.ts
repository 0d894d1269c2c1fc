// npm run check FOLDER …: the faults of these folders alone, so that several people can work in one tree.
import { existsSync } from 'node:fs'
import { relative, resolve } from 'node:path'
import { root, tool, typesOf } from './tools.ts'

const folders = process.argv.slice(2).map(f => relative(root, resolve(f)))
if (!folders.length || folders.some(f => !existsSync(f))) {
  console.error('Usage: npm run check FOLDER …')
  process.exit(2)
}

const ours = (line: string) => folders.some(f => line.startsWith(f))
const typeChecks = typesOf(folders)
const format = tool('format', 'prettier/bin/prettier.cjs', [
  '--write',
  '--log-level=warn',
  '--ignore-unknown',
  ...folders,
])
const lint = tool('lint', 'eslint/bin/eslint.js', ['--no-warn-ignored', '--no-error-on-unmatched-pattern', ...folders])
const tests = tool('tests', 'vitest/vitest.mjs', [
  'run',
  '--passWithNoTests',
  '--reporter=./scripts/reporter.ts',
  ...folders.map(f => (/\.\w+$/.test(f) ? f : f + '/')),
])
/** Checks that read the whole tree, and begin each line with the file that it is about. */
const readers = ['texts', 'uncalled'].map(name => tool(name, `../scripts/${name}.ts`, []))

let faults = 0
const seen = new Set<string>()
for (const check of typeChecks) {
  const { output, seconds, name } = await check
  if (process.env.TIMES) console.log(name, seconds)
  const lines = output.split('\n')
  lines.forEach((line, i) => {
    // each program lists the members of a type in its own order
    const fault = /^.*?error TS\d+/.exec(line)?.[0]
    if (!fault || !ours(line) || seen.has(fault)) return
    seen.add(fault)
    faults++
    console.log(line)
    for (let next = i + 1; lines[next]?.startsWith('  '); next++) console.log(lines[next])
  })
}
for (const check of readers) {
  const { output } = await check
  for (const line of output.split('\n').filter(ours)) {
    faults++
    console.log(line)
  }
}
for (const check of [lint, tests, format]) {
  const { name, code, output, seconds } = await check
  if (process.env.TIMES) console.log(name, seconds)
  if (code === 0) continue
  faults++
  console.log(`${name}:\n${output}`)
}
console.log(faults ? `${faults} faults in ${folders.join(', ')}` : `${folders.join(', ')}: no faults`)
process.exit(faults ? 1 : 0)
