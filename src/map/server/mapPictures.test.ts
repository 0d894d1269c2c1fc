/*
 * Checks that the picture route answers from memory what it has fetched before, and lets the
 * oldest pictures go once they exceed its limit.
 */
import { expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { testServer } from '../../platform/testing.ts'
import { MAP_PICTURES } from '../data/mapPictures.ts'
import './mapPictures.ts'

test('pictures that were shown are kept for the next list, up to a hundred megabytes of them', async () => {
  const server = await testServer()
  const { token } = await server.person('jana@farma.cz')
  const asked: string[] = []
  const { fetch } = globalThis
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, options) => {
    // The test reaches its own server through fetch too, so only calls to the picture service are
    // replaced.
    if (!String(url).startsWith(MAP_PICTURES)) return fetch(url, options)
    asked.push(String(url).slice(MAP_PICTURES.length))
    return new Response(Buffer.alloc(3.9e6), { headers: { 'content-type': 'image/png' } })
  })
  const show = async (name: string) => {
    const address = `http://127.0.0.1:${server.port}/map-pictures/${MAP_PICTURES}${name}`
    const answer = await fetch(address, { headers: { authorization: `Bearer ${token}` } })
    expect((await answer.arrayBuffer()).byteLength).toBe(3.9e6)
  }
  // 27 pictures of 3.9 million bytes make 105.3 million, just over the limit of 104,857,600, while
  // 26 make 101.4 million. The last one thus pushes out size=0 alone.
  const many = Array.from({ length: 27 }, (_, i) => `size=${i}`)
  for (const name of [...many, 'size=26', 'size=0']) await show(name)
  expect(asked).toEqual([...many, 'size=0'])
  vi.restoreAllMocks()
  await server.close()
})
