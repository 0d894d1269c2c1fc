// Before the first journey: the page is built, and the sample farms are filled once for all journeys to copy.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from '../../scripts/build.ts'
import { filledFarm, type FarmSize } from './farm.ts'
import { startServer } from './server.ts'

async function fill(size: FarmSize): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'orvana-filled-'))
  const server = await startServer(folder, undefined, { SAMPLE_FARM: size })
  await server.end()
  process.env[filledFarm[size]] = folder
  return folder
}

export default async function setup() {
  const [failure, ...folders] = await Promise.all([build(), fill('village'), fill('large')])
  if (failure) throw new Error(failure)
  return () => folders.forEach(folder => rmSync(folder, { recursive: true, force: true }))
}
