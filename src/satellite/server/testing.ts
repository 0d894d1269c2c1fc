import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import type { Polygon } from 'geojson'
import { settings } from '../../platform/server.ts'
import { png } from './png.ts'

interface Question {
  input: { bounds: { geometry: Polygon } }
  output: { width: number; height: number }
  aggregation: { timeRange: { from: string; to: string } }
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
    /** The token that counts; another one has grown old. */
    token: 0,
    /** Where it answers. */
    url: '',
    async close() {
      await new Promise(resolve => server.close(resolve))
    },
  }

  function statistics({ aggregation: { timeRange } }: Question) {
    const row = (day: string, mean: number | 'NaN') => ({
      interval: { from: `${day}T00:00:00Z`, to: `${day}T23:59:59Z` },
      outputs: { clear: { bands: { B0: { stats: { mean, sampleCount: 2900, noDataCount: 1450 } } } } },
    })
    const rows = [...clearDays.map(day => row(day, 0.96)), ...cloudyDays.map((day, i) => row(day, i ? 0.2 : 'NaN'))]
    const isAsked = ({ interval }: (typeof rows)[number]) =>
      interval.from >= timeRange.from && interval.to <= timeRange.to
    return { status: 'OK', data: rows.filter(isAsked) }
  }

  /** The crop grows better to the east, and a cloud hangs over the tenth of the land in the west. */
  function picture({ output: { width, height } }: Question) {
    const pixels = new Uint8Array(width * height * 4)
    for (let i = 0; i < width * height; i++) {
      const east = (i % width) / width
      if (east >= 0.1) pixels.fill(1 + 254 * east, i * 4, i * 4 + 4)
    }
    return png(width, height, pixels)
  }

  async function answer(request: IncomingMessage): Promise<[status: number, body: object, headers?: object]> {
    const path = request.url!.split('/').at(-1)!
    const body = await text(request)
    if (path === 'token') {
      const form = new URLSearchParams(body)
      if (form.get('client_secret') !== SECRET) return [401, { error: 'invalid_client' }]
      return [200, { access_token: `token-${++state.token}`, expires_in: 600, token_type: 'Bearer' }]
    }
    const fault = (status: number, code: string) => ({ error: { status, reason: code, message: code, code } })
    if (request.headers.authorization !== `Bearer token-${state.token}`) return [401, fault(401, 'COMMON_UNAUTHORIZED')]
    if (state.tooFast-- > 0) return [429, { status: 429, reason: 'Too Many Requests' }, { 'retry-after': '20' }]
    if (state.left-- <= 0) return [403, fault(403, 'ACCESS_INSUFFICIENT_PROCESSING_UNITS')]
    state.asked.push(path)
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
