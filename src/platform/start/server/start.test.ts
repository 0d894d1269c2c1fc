/*
 * Starts the platform on real files, in a new temporary folder for each test, and checks when a
 * start must fail instead of going on with wrong data. What is sealed or written in one run is met
 * again by the next start on the same folder.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { closeData, openPlatform, seal, unseal } from '../../server.ts'

let folder: string
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'orvana-'))))
afterEach(() => rmSync(folder, { recursive: true }))

test('a second server on the same data refuses to start, and the next one may', () => {
  openPlatform(folder)
  expect(() => openPlatform(folder)).toThrow(expect.objectContaining({ code: 'DATA_IN_USE' }))
  closeData()
  openPlatform(folder)
  closeData()
})

test('the key of the secrets outlasts the server, and a damaged or missing one is never replaced', () => {
  openPlatform(folder)
  const sealed = seal('sezame')
  closeData()
  openPlatform(folder)
  expect(unseal(sealed)).toBe('sezame')
  closeData()

  const file = join(folder, 'secret.key')
  // 20 base64 characters give 15 bytes, not the 32 that a key must have.
  const half = readFileSync(file, 'utf8').slice(0, 20)
  writeFileSync(file, half)
  expect(() => openPlatform(folder)).toThrow('secret.key')
  closeData()
  expect(readFileSync(file, 'utf8')).toBe(half)
  rmSync(file)
  expect(() => openPlatform(folder)).toThrow('secret.key is missing')
  // This key has the right length, so only unsealing the stored word tells that it is another one.
  writeFileSync(file, randomBytes(32).toString('base64'))
  expect(() => openPlatform(folder)).toThrow('secret.key is that of other data')
})

test.each(['orvana.db', 'series.db'])('an empty %s is no new beginning', name => {
  openPlatform(folder)
  closeData()
  // The other database still has content, which tells this folder from a new one.
  writeFileSync(join(folder, name), '')
  expect(() => openPlatform(folder)).toThrow('is empty')
})
