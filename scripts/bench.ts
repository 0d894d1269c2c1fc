// npm run bench: the comparisons under bench/ one after another, so that none disturbs the next.
import { spawnSync } from 'node:child_process'
import { globSync } from 'node:fs'
import { root } from './tools.ts'

let failed = 0
for (const file of globSync('bench/*.ts', { cwd: root }).toSorted()) {
  console.log(`\n${file}`)
  const { status } = spawnSync(process.execPath, [file], { cwd: root, stdio: 'inherit' })
  if (status !== 0) failed++
}
console.log(failed ? `\n${failed} outside their bounds` : '\nall within their bounds')
process.exit(failed ? 1 : 0)
