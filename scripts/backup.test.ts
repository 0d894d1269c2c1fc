/*
 * Tries backups on real folders under the system's temporary one. The first test copies the data
 * of a running server, then starts a second server on the copy and signs in there. The other runs
 * `run.cjs` in a process of its own and judges it only by what it prints.
 */
import { spawnSync } from 'node:child_process'
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import '../src/accounts/server/index.ts'
import { Users } from '../src/platform/data.ts'
import { testServer } from '../src/platform/testing.ts'
import { backUp } from './backup.ts'

test('a copy that is made amid writes opens, with all that was confirmed before and its secrets', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'backup-'))
  const [data, copy] = [join(folder, 'data'), join(folder, 'copy')]
  const server = await testServer(data)
  const jana = await server.person('jana@farma.cz')
  const key = await jana.call('Orvana_DeviceKeys_Get')
  let isCopied = false
  // Not awaited, so that the loop below writes while the copy is made. `finally` sets the flag
  // after a failure too: the loop ends, and `await copied` reports the fault.
  const copied = backUp(data, copy).finally(() => (isCopied = true))
  for (let i = 0; !isCopied; i++) await server.person(`clovek${i}@farma.cz`)
  await copied
  // The first copy has its final name by now, so the same target is refused.
  await expect(backUp(data, copy)).rejects.toThrow('is there already')
  await server.close()

  const restored = await testServer(copy)
  const again = await restored.connect()
  await again.signIn('jana@farma.cz', 'jaro-na-poli')
  expect(await again.call('Orvana_DeviceKeys_Get')).toBe(key)
  expect(Users.findOne(jana.userId)?.emails?.[0]?.address).toBe('jana@farma.cz')
  await restored.close()
  rmSync(folder, { recursive: true })
})

test('a backup before an update leaves the packages alone that the program runs on', () => {
  const folder = mkdtempSync(join(tmpdir(), 'backup-'))
  for (const each of ['node_modules', 'scripts']) mkdirSync(join(folder, each))
  // Lock file and `.installed` differ, as when an update has come but its packages have not.
  writeFileSync(join(folder, 'package-lock.json'), 'of the update')
  writeFileSync(join(folder, 'node_modules', '.installed'), 'what runs')
  writeFileSync(join(folder, 'scripts', 'backup.ts'), 'console.log("copied")')
  const run = join(folder, 'scripts', 'run.cjs')
  cpSync(join(import.meta.dirname, 'run.cjs'), run)
  // nothing can be installed without npm
  const { stdout } = spawnSync(process.execPath, [run, 'backup'], { env: { PATH: '' }, encoding: 'utf8' })
  expect(stdout).toBe('copied\n')
  rmSync(folder, { recursive: true })
})
