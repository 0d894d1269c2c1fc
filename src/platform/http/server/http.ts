import cookie from '@fastify/cookie'
import helmet from '@fastify/helmet'
import multipart from '@fastify/multipart'
import fixed from '@fastify/static'
import fastify, { type FastifyInstance } from 'fastify'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { WebSocketServer } from 'ws'
import { placeOf } from '../../accounts/server/throttle.ts'
import { openFiles } from '../../files/server/files.ts'
import { Session, sessions } from '../../link/server/session.ts'
import { soon } from '../../link/server/turns.ts'
import { Failure } from '../../methods/failure.ts'
import { settings } from '../../settings/server/settings.ts'
import { answerBeforeEnd, countOpen, lineOf, readInPortions, setPlace } from './arrivals.ts'
import { policyFor } from './policy.ts'
import { openRoutes } from './routes.ts'

/** The page that every address of the program answers with. */
export interface Page {
  html(url: string, isSignedIn: boolean): Promise<string> | string
  /** Folder of the built files; without one whoever gives the page answers for them. */
  files?: string
  attach?(server: FastifyInstance): void | Promise<void>
}

const MEGABYTE = 1024 * 1024
/** Milliseconds. Whoever opens many connections and says nothing, or never ends, would leave none for others. */
const [LONGEST_REQUEST, LONGEST_SILENCE] = [900_000, 300_000]
/** Files of the build lie here. Deeper down a dot belongs to the address of a page: "/pole/12/note.edit". */
const FILES = /^\/((assets|favicons)\/|[^/]+\.\w+$)/
/** Devices take any page for success and forget what they have sent; some put a slash too many before it. */
const FOR_DEVICES = /^\/+api(\/|$)/i
/** A phone that was given the server's address alone tells its place to the first page. */
const TELLS_PLACE = /[?&](lat=|location=-?\d)/

export async function openServer(page: Page, port: number, host = settings.host): Promise<FastifyInstance> {
  const server = fastify({
    // what a visitor himself says of his address stands before what the proxy adds
    trustProxy: settings.behindProxy && ((_, hop) => hop === 0),
    bodyLimit: MEGABYTE,
    forceCloseConnections: true,
    pluginTimeout: 60_000,
    requestTimeout: LONGEST_REQUEST,
    connectionTimeout: LONGEST_SILENCE,
  })
  server.server.on('connection', readInPortions)
  // a program may send hundreds of requests one behind the other
  server.addHook('onRequest', ({ socket, ip, url, raw: message }, { raw }, next) => {
    const place = placeOf(ip)
    setPlace(socket, place)
    countOpen(socket, raw)
    if (FOR_DEVICES.test(url)) answerBeforeEnd(message)
    soon(next, lineOf(socket), place)
  })
  const https = settings.rootUrl.startsWith('https:')
  await server.register(helmet, {
    global: false,
    contentSecurityPolicy: false,
    frameguard: false,
    strictTransportSecurity: https,
    // the widget's page is shown inside others
    crossOriginResourcePolicy: { policy: 'cross-origin' },
    crossOriginOpenerPolicy: https,
    originAgentCluster: https,
  })
  server.addHook('onRequest', async ({ url }, reply) => {
    // the page's rules hold for its files too, and devices know none: repeated with each, they weigh more than most of them
    if (url.startsWith('/assets/') || FOR_DEVICES.test(url))
      return void reply.header('x-content-type-options', 'nosniff')
    reply.helmet()
    void reply.header('content-security-policy', policyFor(url))
  })
  await server.register(cookie)
  // a body is read by who answers, within his bounds: those that never end would fill the memory
  server.removeAllContentTypeParsers()
  server.addContentTypeParser('*', (_, payload, done) => done(null, payload))
  await server.register(multipart, { limits: { fileSize: 256 * MEGABYTE, files: 10 } })
  openFiles()
  openRoutes(server)
  if (page.files) await openBuild(server, page.files)
  await page.attach?.(server)
  server.setNotFoundHandler(async (request, reply) => {
    const path = request.url.split('?')[0]!
    const wantsPage =
      ['GET', 'HEAD'].includes(request.method) &&
      !FILES.test(path) &&
      !FOR_DEVICES.test(path) &&
      !TELLS_PLACE.test(request.url)
    if (!wantsPage) throw new Failure(404, 'common.notFound')
    return reply
      .header('cache-control', 'no-cache')
      .type('text/html')
      .send(await page.html(request.url, !!request.cookies.orvana_token))
  })
  openSocket(server)
  await server.listen({ port, host })
  return server
}

async function openBuild(server: FastifyInstance, files: string): Promise<void> {
  const compressed = { index: false, preCompressed: true } as const
  // a route for each of hundreds of files would take a second of every start
  await server.register(fixed, {
    ...compressed,
    root: join(files, 'assets'),
    prefix: '/assets/',
    // these carry their content's hash in their name
    maxAge: '365d',
    immutable: true,
  })
  await server.register(fixed, {
    ...compressed,
    root: files,
    wildcard: false,
    globIgnore: ['assets/**'],
    decorateReply: false,
    cacheControl: false,
    setHeaders: reply => reply.header('cache-control', 'no-cache'),
  })
}

function openSocket(server: FastifyInstance): void {
  // no frame holds more than it weighs: unpacking what strangers send would keep everybody else's waiting
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MEGABYTE, perMessageDeflate: false })
  server.server.on('upgrade', (request, socket, head) => {
    // a visitor who leaves at this moment would otherwise end the server
    socket.on('error', () => socket.destroy())
    const path = request.url?.split('?')[0]
    if (path !== '/websocket') {
      // in development the page's builder has a socket of its own
      if (!settings.dev) socket.destroy()
      return
    }
    if (!fromHere(request)) {
      socket.end('HTTP/1.1 403 Forbidden\r\n\r\n', () => socket.destroy())
      return
    }
    const address = addressOf(request)
    setPlace(request.socket, placeOf(address))
    sockets.handleUpgrade(request, socket, head, opened => new Session(opened, socket, address))
  })
  server.addHook('preClose', async () => {
    for (const session of sessions) session.abandon()
    sockets.close()
  })
}

/** A page of another site could otherwise speak for whoever is signed in here; programs send no origin. */
function fromHere({ headers }: IncomingMessage): boolean {
  if (!headers.origin) return true
  try {
    const { host, origin } = new URL(headers.origin)
    return host === headers.host || origin === new URL(settings.rootUrl).origin
  } catch {
    return false
  }
}

function addressOf({ headers, socket }: IncomingMessage): string {
  const forwarded =
    settings.behindProxy &&
    String(headers['x-forwarded-for'] ?? '')
      .split(',')
      .at(-1)!
      .trim()
  return forwarded || (socket.remoteAddress ?? 'unknown')
}
