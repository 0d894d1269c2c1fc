import { afterAll, beforeAll, expect, test } from 'vitest'
import { testServer } from '../../platform/testing.ts'
import { AppEvents, AppEventsApi } from '../data/appEvents.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('a step is noted down, and nothing that would fill the disk', async () => {
  const jana = await server.person('jana@farma.cz')
  const note = (filters: string) => jana.call(AppEventsApi.logAppEvent.name, 'filterChange', { event: { filters } })
  await note('pšenice')
  await expect(note('x'.repeat(600_000))).rejects.toMatchObject({ error: 501 })
  expect(AppEvents.find().count()).toBe(1)
})
