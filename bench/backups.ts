// A hundred backups of a program that people write to all the time: each must open, and hold what was confirmed before.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startServer } from '../e2e/help/server.ts'
import { backUp } from '../scripts/backup.ts'
import { missingIn, somebodyWrites } from './help/written.ts'

const [BACKUPS, PEOPLE] = [100, 8]

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const [data, copy] = [join(folder, 'data'), join(folder, 'copy')]
// on a busy machine they write more meanwhile than a farm may have
const server = await startServer(data, undefined, { FARM_KIND_MB: '1000' })
const people = await Promise.all(Array.from({ length: PEOPLE }, (_, i) => somebodyWrites(server.port, `person${i}`)))

let faulty = 0
for (let i = 1; i <= BACKUPS; i++) {
  const confirmed = await Promise.all(people.map(howFar => howFar()))
  try {
    await backUp(data, copy)
    const missing = await missingIn(copy, confirmed)
    if (missing.length) throw new Error(`${missing.length} missing: ${missing.slice(0, 5).join(', ')}`)
  } catch (fault) {
    faulty++
    console.error(`Backup ${i}:`, fault)
  }
  rmSync(copy, { recursive: true, force: true })
}
const written = await Promise.all(people.map(howFar => howFar('enough')))
const sum = (what: 'labels' | 'readings' | 'files') => written.reduce((sum, each) => sum + each[what], 0)
console.log(
  `${BACKUPS} backups while ${sum('labels')} labels, ${sum('readings')} readings and ${sum('files')} files came in`,
)
console.log(`${faulty} of them can't be opened or lack something (at most 0)`)
await server.end()
rmSync(folder, { recursive: true })
process.exit(faulty ? 1 : 0)
