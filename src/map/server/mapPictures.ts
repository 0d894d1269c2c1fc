import { Failure } from '../../platform/data.ts'
import { download, route } from '../../platform/server.ts'
import { MAP_PICTURES } from '../data/mapPictures.ts'

interface Picture {
  type: string
  data: Buffer
}

/** Lists show the same fields again and again, and each picture of the service costs money. */
const kept = new Map<string, Picture>()
const mostKept = 1000

/** The whole address stands in the path; nothing but the one service is ever asked. */
route('GET', '/map-pictures/*', 'signedIn', async (request, reply) => {
  const address = request.url.slice('/map-pictures/'.length)
  if (!address.startsWith(MAP_PICTURES)) throw new Failure(404, 'common.notFound')
  const { type, data } = kept.get(address) ?? (await fetchPicture(address))
  return reply.header('cache-control', 'private, max-age=2592000').type(type).send(data)
})

async function fetchPicture(address: string): Promise<Picture> {
  const answer = await download(address, { patience: 10_000, redirect: 'error' })
  const type = answer.headers.get('content-type') ?? ''
  if (!answer.ok || !type.startsWith('image/')) throw new Failure(404, 'common.notFound')
  const picture = { type, data: Buffer.from(await answer.arrayBuffer()) }
  if (kept.size >= mostKept) kept.delete(kept.keys().next().value!)
  kept.set(address, picture)
  return picture
}
