// Each file of tests has a data folder of its own: what a program that runs here has fetched or stored is none of theirs.
import { randomUUID } from 'node:crypto'
import { rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'

const folder = join(tmpdir(), `orvana-test-${randomUUID()}`)
process.env.DATA_DIR = folder
afterAll(() => rmSync(folder, { recursive: true, force: true }))
