import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import type { Polygon } from 'geojson'
import { settings } from '../../platform/server.ts'
import { png } from './png.ts'

interface Question {
  input: { bounds: { geometry: Polygon }; data: { dataFilter?: { timeRange: { from: string } } }[] }
  output: { width: number; height: number }
  aggregation: { timeRange: { from: string; to: string }; width: number; height: number }
  evalscript: string
}

const SECRET = 'tajné+heslo'

/** For tests: speaks as the Copernicus Data Space does, in the forms of its documents. */
export async function sentinelStandIn(clearDays: readonly string[], cloudyDays: readonly string[]) {
  const state = {
    account: { client_id: 'sh-1234', password: SECRET },
    /** What was asked, by the last step of its address. */
    asked: [] as string[],
    /** Requests that the account still has this month. */
    left: Infinity,
    /** So many of the next requests come too fast. */
    tooFast: 0,
    /** So many of the next answers are a page of its maintenance, under 200. */
    broken: 0,
    /** Days that it can't tell of yet, that met a third of the land alone, that show nothing, and on which the west does better. */
    failing: [] as string[],
    partial: [] as string[],
    empty: [] as string[],
    turned: [] as string[],
    /** How long it wants to be left alone, in milliseconds. */
    wait: 20,
    /** Logins so far. */
    logins: 0,
    /** The token that counts; another one has grown old. */
    token: 0,
    /** Where it answers. */
    url: '',
    async close() {
      await new Promise(resolve => server.close(resolve))
    },
  }

  function statistics({ aggregation: { timeRange, width, height } }: Question) {
    const land = width * height
    const row = (day: string, mean: number | 'NaN') => ({
      interval: { from: `${day}T00:00:00Z`, to: `${day}T23:59:59Z` },
      ...(state.failing.includes(day)
        ? { error: { type: 'EXECUTION_ERROR' } }
        : {
            outputs: { clear: { bands: { B0: { stats: { mean, sampleCount: land, noDataCount: missed(day) } } } } },
          }),
    })
    const missed = (day: string) => (state.partial.includes(day) ? Math.round(0.7 * land) : 0)
    const rows = [...clearDays.map(day => row(day, 0.96)), ...cloudyDays.map((day, i) => row(day, i ? 0.2 : 'NaN'))]
    const isAsked = ({ interval }: (typeof rows)[number]) =>
      interval.from >= timeRange.from && interval.to <= timeRange.to
    return { status: 'OK', data: rows.filter(isAsked) }
  }

  /** The crop grows better to the east, and a cloud hangs over the tenth of the land in the west. */
  function picture({ input, output: { width, height } }: Question) {
    const day = input.data[0]!.dataFilter!.timeRange.from.slice(0, 10)
    if (state.empty.includes(day)) return png(width, height, new Uint8Array(width * height * 4))
    const pixels = new Uint8Array(width * height * 4)
    for (let i = 0; i < width * height; i++) {
      const east = (i % width) / width
      const growth = state.turned.includes(day) ? 1 - east : east
      if (east >= 0.1) pixels.fill(1 + 254 * growth, i * 4, i * 4 + 4)
    }
    return png(width, height, pixels)
  }

  async function answer(request: IncomingMessage): Promise<[status: number, body: object, headers?: object]> {
    const path = request.url!.split('/').at(-1)!
    const body = await text(request)
    if (path === 'token') {
      const form = new URLSearchParams(body)
      if (form.get('client_secret') !== SECRET) return [401, { error: 'invalid_client' }]
      state.logins++
      return [200, { access_token: `token-${++state.token}`, expires_in: 600, token_type: 'Bearer' }]
    }
    const fault = (status: number, code: string) => ({ error: { status, reason: code, message: code, code } })
    if (request.headers.authorization !== `Bearer token-${state.token}`) return [401, fault(401, 'COMMON_UNAUTHORIZED')]
    if (state.tooFast-- > 0)
      return [429, { status: 429, reason: 'Too Many Requests' }, { 'retry-after': `${state.wait}` }]
    if (state.left-- <= 0) return [403, fault(403, 'ACCESS_INSUFFICIENT_PROCESSING_UNITS')]
    state.asked.push(path)
    if (state.broken-- > 0) return [200, Buffer.from('<html>Maintenance</html>')]
    const question = JSON.parse(body) as Question
    return [200, path === 'statistics' ? statistics(question) : picture(question)]
  }

  const server = createServer((request, response) => {
    void answer(request).then(([status, body, headers]) => {
      response.writeHead(status, { ...headers })
      response.end(Buffer.isBuffer(body) ? body : JSON.stringify(body))
    })
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  state.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  settings.satellite = { url: state.url, loginUrl: `${state.url}/token` }
  return state
}
