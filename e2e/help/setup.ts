// Before the first journey: the page is built, and one sample farm is filled for all of them to copy.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from '../../scripts/build.ts'
import { startServer } from './server.ts'

export default async function setup() {
  const failure = await build()
  if (failure) throw new Error(failure)
  const folder = mkdtempSync(join(tmpdir(), 'orvana-filled-'))
  const server = await startServer(folder)
  await server.end()
  process.env.ORVANA_FILLED_FARM = folder
  return () => rmSync(folder, { recursive: true, force: true })
}
