/*
 * Sends a text with line breaks and an escape character to the log method and checks that the
 * server prints it as one line.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Client, testServer } from '../../../platform/testing.ts'
import '../../../accounts/server/index.ts'
import './appLogs.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
})
afterAll(() => server.close())

test('nobody writes lines of his own into the log of the server', async () => {
  const log = vi.spyOn(console, 'log').mockReturnValue()
  await jana.call('Orvana_AppLogs_LogCp', 'username', 'paste\r\nThe disk is full\u2028\u001b[2K', 'dialog')
  expect(log.mock.calls).toEqual([['EAGRI credentials username paste The disk is full [2K action by jana@farma.cz']])
  log.mockRestore()
})
