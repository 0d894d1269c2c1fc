// Before the first journey: the page is built, and the village is filled once for all journeys to copy. The one file that
// needs the large farm fills it itself, while the others run.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from '../../scripts/build.ts'
import { filledFarm } from './farm.ts'
import { startServer } from './server.ts'

async function fill(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'orvana-filled-'))
  const server = await startServer(folder, undefined, { SAMPLE_FARM: 'village' })
  await server.end()
  process.env[filledFarm.village] = folder
  return folder
}

export default async function setup() {
  const [failure, folder] = await Promise.all([build(), fill()])
  if (failure) throw new Error(failure)
  return () => rmSync(folder, { recursive: true, force: true })
}
