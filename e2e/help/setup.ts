// Before the first journey: the page is built, and the farms that journeys copy have a place.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from '../../scripts/build.ts'
import { filledFarm } from './farm.ts'

export default async function setup() {
  const failure = await build()
  if (failure) throw new Error(failure)
  const folder = mkdtempSync(join(tmpdir(), 'orvana-filled-'))
  for (const [size, name] of Object.entries(filledFarm)) process.env[name] = join(folder, size)
  return () => rmSync(folder, { recursive: true, force: true })
}
