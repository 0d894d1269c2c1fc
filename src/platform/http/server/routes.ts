import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type { Readable } from 'node:stream'
import { userOfToken } from '../../accounts/server/logins.ts'
import { Context, within } from '../../link/server/context.ts'
import { Failure } from '../../methods/failure.ts'

type Answer = (request: FastifyRequest, reply: FastifyReply) => unknown
/** Makes the body of what comes, whatever it is called; how much it takes is its own matter. */
type Reader = (request: FastifyRequest, coming: Readable) => Promise<unknown>
interface Route {
  method: 'GET' | 'POST' | 'DELETE' | 'PUT'
  url: string
  who: 'signedIn' | 'everyone'
  answer: Answer
  read?: Reader | undefined
}

const routes: Route[] = []

/** Adds an address that is asked for over HTTP. Its answer runs as the user whose login token came with the request. */
export function route(method: Route['method'], url: string, who: Route['who'], answer: Answer, read?: Reader): void {
  routes.push({ method, url, who, answer, read })
}

/** The token of the "Authorization" header, else that of the login cookie, which pictures and downloads come with. */
function tokenOf(request: FastifyRequest): string | undefined {
  const bearer = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1]
  return bearer ?? request.cookies.orvana_token
}

export function openRoutes(server: FastifyInstance): void {
  for (const { method, url, who, answer, read } of routes) {
    const open = (to: FastifyInstance) =>
      void to.route({
        method,
        url,
        handler(request, reply) {
          const userId = userOfToken(tokenOf(request))
          if (who === 'signedIn' && !userId) return reply.code(401).send({ error: 601, reason: 'common.unauthorized' })
          return within(new Context(() => userId, { address: request.ip }), () => answer(request, reply))
        },
      })
    if (!read) open(server)
    else
      void server.register(async own => {
        own.removeAllContentTypeParsers()
        own.addContentTypeParser('*', read)
        open(own)
      })
  }
  server.setErrorHandler((error, _, reply) => {
    if (error instanceof Failure) {
      const status = error.error === 601 ? 403 : error.error === 404 ? 404 : 400
      return reply.code(status).send({ error: error.error, reason: error.reason })
    }
    const status = (error as { statusCode?: number }).statusCode ?? 500
    if (status >= 500) console.error(error)
    return reply
      .code(status)
      .send({ error: status, reason: status >= 500 ? 'common.serverError' : (error as Error).message })
  })
}
