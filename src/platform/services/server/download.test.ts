import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { download } from './download.ts'

const heard: string[] = []
const addressOf = (server: Server) => `http://127.0.0.1:${(server.address() as AddressInfo).port}`
const elsewhere = createServer((request, response) => {
  heard.push(request.method!)
  response.end('elsewhere')
})
const service = createServer((request, response) => {
  if (request.url === '/moved') return void response.writeHead(307, { location: addressOf(elsewhere) }).end()
  const more = () => void (response.destroyed || response.write('x'.repeat(100_000), more))
  more()
})
beforeAll(async () => {
  for (const server of [elsewhere, service]) await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
})
afterAll(() => [elsewhere, service].forEach(server => server.close()))

test('an answer that never ends is given up', async () => {
  await expect(download(`${addressOf(service)}/`, { patience: 30_000, megabytes: 1 })).rejects.toThrow('more than 1 MB')
})

test('what is said to a service goes to no other one, though a file may have moved', async () => {
  const moved = `${addressOf(service)}/moved`
  await expect(download(moved, { patience: 30_000, method: 'POST', body: 'heslo' })).rejects.toThrow()
  expect(heard).toEqual([])
  expect(await (await download(moved, { patience: 30_000 })).text()).toBe('elsewhere')
})
