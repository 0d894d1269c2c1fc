import { request } from 'node:http'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testServer } from '../../testing.ts'
import { policyFor } from './policy.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test.each([
  ['/pole/12/note.edit?note_id=5', 200],
  ['/evidence/denik-nafty/tisk/1.1.2026', 200],
  // a page that asks for a file of a former build must learn that it is gone
  ['/assets/old.js', 404],
  ['/zprava.pdf', 404],
  ['/api/position?id=1', 404],
  ['/api/positions/?id=1', 404],
  ['//api/positions/', 404],
  ['/?id=1&lat=49.7&lon=15', 404],
])('%s is answered with %i', async (path, status) => {
  const answer = await fetch(`http://127.0.0.1:${server.port}${path}`)
  expect([answer.status, answer.headers.get('content-type')?.includes('html')]).toEqual([status, status === 200])
})

test('a body that no address takes is not waited for', async () => {
  const headers = { 'content-type': 'application/json' }
  const sent = request({ port: server.port, method: 'POST', path: '/nowhere', headers })
  sent.write('[1,')
  const status = await new Promise(resolve => sent.on('response', answer => resolve(answer.statusCode)))
  sent.on('error', () => {}).destroy()
  expect(status).toBe(404)
})

test('an open page can ask whether the server is there, and so learns that its files were replaced', async () => {
  const answer = await fetch(`http://127.0.0.1:${server.port}/`, { method: 'HEAD' })
  expect(answer.ok).toBe(true)
})

test.each([
  ['/widget/5f3c?x=1', '*'],
  ['/widget/', "'none'"],
  // opens the whole program
  ['/widget/5f3c/pole', "'none'"],
  ['/senzory/', "'none'"],
])('%s may stand in frames of %s', (path, frames) => {
  expect(policyFor(path)).toContain(`frame-ancestors ${frames}`)
})
