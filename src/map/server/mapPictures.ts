import { Failure } from '../../platform/data.ts'
import { download, route, shareOfService } from '../../platform/server.ts'
import { MAP_PICTURES } from '../data/mapPictures.ts'

interface Picture {
  type: string
  data: Buffer
}

/** Lists show the same fields again and again, and each picture of the service costs money. */
const kept = new Map<string, Picture>()
let bytes = 0
const MOST_BYTES = 100 * 2 ** 20
/** A list of 600 fields shows each in several sizes. */
const mayAsk = shareOfService({ inDay: 5000 })

/** The whole address stands in the path; nothing but the one service is ever asked. */
route('GET', '/map-pictures/*', 'signedIn', async (request, reply) => {
  const address = request.url.slice('/map-pictures/'.length)
  if (!address.startsWith(MAP_PICTURES)) throw new Failure(404, 'common.notFound')
  const { type, data } = kept.get(address) ?? (await fetchPicture(address))
  return reply.header('cache-control', 'private, max-age=2592000').type(type).send(data)
})

async function fetchPicture(address: string): Promise<Picture> {
  if (!mayAsk()) throw new Failure(429, 'common.tooManyTries')
  const answer = await download(address, { patience: 10_000, megabytes: 4, redirect: 'error' })
  const type = answer.headers.get('content-type') ?? ''
  if (!answer.ok || !type.startsWith('image/')) throw new Failure(404, 'common.notFound')
  const picture = { type, data: Buffer.from(await answer.arrayBuffer()) }
  bytes += picture.data.length - (kept.get(address)?.data.length ?? 0)
  kept.set(address, picture)
  for (const [oldest, { data }] of kept) {
    if (bytes <= MOST_BYTES) break
    kept.delete(oldest)
    bytes -= data.length
  }
  return picture
}
