/*
 * Fails when the release number in package.json and the constant in the code are not changed
 * together.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { orvanaVersion } from './given.ts'

test('the program tells the release that it is', () => {
  const about = JSON.parse(readFileSync(join(import.meta.dirname, '../../../package.json'), 'utf8')) as object
  expect(about).toMatchObject({ version: orvanaVersion() })
})
