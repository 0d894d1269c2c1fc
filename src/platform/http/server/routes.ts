import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import { finished } from 'node:stream/promises'
import { userOfToken } from '../../accounts/server/logins.ts'
import { callersFarm } from '../../accounts/server/throttle.ts'
import { SHORT } from '../../jobs/server/apart.ts'
import { Context, within } from '../../link/server/context.ts'
import { rested } from '../../link/server/debts.ts'
import { Failure } from '../../methods/failure.ts'
import { t } from '../../texts/texts.ts'

type Answer = (request: FastifyRequest, reply: FastifyReply) => unknown
interface Route {
  method: 'GET' | 'POST' | 'DELETE' | 'PUT'
  url: string
  who: 'signedIn' | 'everyone'
  answer: Answer
  /** The answer gets the stream of a body; of a form the parts, unless it is taken "as it comes", whatever it is called. */
  body: 'by its type' | 'as it comes'
}

const routes: Route[] = []

/** Adds an address that is asked for over HTTP. Its answer runs as the user whose login token came with the request. */
export function route(
  method: Route['method'],
  url: string,
  who: Route['who'],
  answer: Answer,
  body: Route['body'] = 'by its type',
): void {
  routes.push({ method, url, who, answer, body })
}

const MEGABYTE = 1024 * 1024
/** Until they are answered, large bodies fill the memory that all share: so many may a farm have here at once. */
const MOST_LARGE = 2
/** Bytes of all farms together. */
const MOST_HELD = 256 * MEGABYTE
/** Milliseconds in which a large body has come, or gives its room to others. */
const PATIENCE = 30_000
/** The oldest first. */
const large = new Map<FastifyRequest, { farm: string; size: number; since: number }>()

/**
 * To be called before a body is read that may have so many bytes at most. Who finds no room for a large one sends it again
 * later; short ones always have some.
 */
export function countLarge(request: FastifyRequest, most: number): void {
  // what somebody says of its length may be untrue
  const size = Math.min(Number(request.headers['content-length'] ?? most), most)
  if (size <= SHORT || large.has(request)) return
  const farm = callersFarm()
  const theirs = [...large.keys()].filter(other => large.get(other)!.farm === farm)
  if (theirs.length >= MOST_LARGE && !theirs.some(other => givesWay(other)))
    throw new Failure(429, 'common.tooManyTries')
  if (!hasRoom(size, farm)) throw new Failure(503, 'common.serverBusy')
  large.set(request, { farm, size, since: Date.now() })
}

/** A few who send slowly would otherwise keep everybody from sending, and a broken link its own farm. */
function givesWay(request: FastifyRequest, mustSoon = false): boolean {
  if (request.raw.complete || (!mustSoon && Date.now() - large.get(request)!.since < PATIENCE)) return false
  request.raw.destroy()
  return large.delete(request)
}

const held = (farm?: string) =>
  [...large.values()].reduce((sum, each) => sum + (!farm || each.farm === farm ? each.size : 0), 0)

/** Whoever holds most gives way at once to those who want less. */
function hasRoom(wanted: number, farm: string): boolean {
  const isRoom = () => held() + wanted <= MOST_HELD
  const heldWith = (request: FastifyRequest) => held(large.get(request)!.farm)
  const most = held(farm) + wanted
  const others = [...large.keys()].sort((one, other) => heldWith(other) - heldWith(one))
  return isRoom() || others.some(other => givesWay(other, heldWith(other) > most) && isRoom())
}

/** The token of the "Authorization" header, else that of the login cookie, which pictures and downloads come with. */
function tokenOf(request: FastifyRequest): string | undefined {
  const bearer = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1]
  return bearer ?? request.cookies.orvana_token
}

/** Of the failures that programs have to tell apart. */
const STATUS: Partial<Record<string | number, number>> = { 601: 403, 404: 404, 413: 413, 429: 429, 503: 503, 507: 507 }
/** Seconds after which devices send again what found no room. */
const LATER = 30

export function openRoutes(server: FastifyInstance): void {
  for (const { method, url, who, answer, body } of routes) {
    const open = (to: FastifyInstance) =>
      void to.route({
        method,
        url,
        async handler(request, reply) {
          const userId = userOfToken(tokenOf(request))
          if (who === 'signedIn' && !userId) return reply.code(401).send({ error: 601, reason: 'common.unauthorized' })
          const gone = new AbortController()
          reply.raw.on('close', () => {
            if (!reply.raw.writableFinished) gone.abort(new Failure(400, 'common.connectionLost'))
          })
          const context = new Context(() => userId, { address: request.ip, gone: gone.signal })
          try {
            return await within(context, async () => {
              await rested()
              return answer(request, reply)
            })
          } finally {
            large.delete(request)
          }
        },
      })
    if (body === 'by its type') open(server)
    else
      void server.register(async own => {
        own.removeAllContentTypeParsers()
        own.addContentTypeParser('*', (_, coming, done) => done(null, coming))
        open(own)
      })
  }
  server.setErrorHandler(async (error, request, reply) => {
    // small devices listen only once they have sent all, but to hear out many long bodies would hold up everybody
    const length = Number(request.headers['content-length'] ?? Infinity)
    if (length <= MEGABYTE) await finished(request.raw.resume()).catch(() => {})
    else if (!request.raw.complete) void reply.header('connection', 'close')
    if (error instanceof Failure) {
      const status = STATUS[error.error] ?? 400
      if (status === 429 || status === 503) void reply.header('retry-after', LATER)
      return reply.code(status).send({ error: error.error, reason: error.reason, message: t(error.reason) })
    }
    const status = (error as { statusCode?: number }).statusCode ?? 500
    if (status >= 500) console.error(error)
    return reply
      .code(status)
      .send({ error: status, reason: status >= 500 ? 'common.serverError' : (error as Error).message })
  })
}
