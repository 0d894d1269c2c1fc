import { setTimeout as pause } from 'node:timers/promises'
import type { Polygon } from 'geojson'
import { Failure } from '../../platform/data.ts'
import { settings } from '../../platform/server.ts'
import { type Box, boxOf, pixelsOf } from '../data/box.ts'
import { shownRange } from '../data/shownRange.ts'
import type { Kind } from './kinds.ts'
import type { Satellite } from './service.ts'

export interface Account {
  id: string
  secret: string
}

/** What the service's own map of each scene takes for land: dark places, plants, soil, water, and what is hardly cloud. */
const SEEN = '[2, 4, 5, 6, 7].includes(s.SCL)'

const daysScript = `//VERSION=3
function setup() {
  return { input: ['SCL', 'dataMask'], output: [{ id: 'clear', bands: 1 }, { id: 'dataMask', bands: 1 }] }
}
function evaluatePixel(s) {
  return { clear: [${SEEN} ? 1 : 0], dataMask: [s.dataMask] }
}`

const shown = (layer: string, value: string) => `shown(${value}, ${shownRange(layer).join()})`

const scripts: Partial<Record<Kind, string>> = {
  indices: `//VERSION=3
function setup() {
  return {
    input: ['B02', 'B04', 'B08', 'B8A', 'B11', 'SCL', 'dataMask'],
    output: { bands: 4, sampleType: 'UINT8' },
  }
}
const shown = (value, least, most) => 1 + 254 * Math.min(1, Math.max(0, (value - least) / (most - least)))
const compare = (one, other) => (one - other) / (one + other || 1)
function evaluatePixel(s) {
  if (!s.dataMask || !${SEEN}) return [0, 0, 0, 0]
  return [
    ${shown('NDVI', 'compare(s.B08, s.B04)')},
    ${shown('EVI', '(2.5 * (s.B08 - s.B04)) / (s.B08 + 6 * s.B04 - 7.5 * s.B02 + 1 || 1)')},
    ${shown('NDMI', 'compare(s.B08, s.B11)')},
    ${shown('NDWI', 'compare(s.B8A, s.B11)')},
  ]
}`,
  photo: `//VERSION=3
function setup() {
  return { input: ['B02', 'B03', 'B04', 'dataMask'], output: { bands: 4 } }
}
function evaluatePixel(s) {
  return [2.5 * s.B04, 2.5 * s.B03, 2.5 * s.B02, s.dataMask]
}`,
}

/** From this share of the field on, a day counts as clear. */
const CLEAR = 0.9

interface Statistics {
  data: {
    interval: { from: string }
    /** Without a pixel left, the mean is the text "NaN". */
    outputs?: {
      clear: { bands: { B0: { stats: { mean: number | string; sampleCount: number; noDataCount: number } } } }
    }
    error?: { type: string }
  }[]
}

const down = () => new Failure(503, 'satellite.down')
const PATIENCE = 60_000
const mostTries = 5

const logins = new Map<string, { token: Promise<string>; until: number }>()

async function logIn({ id, secret }: Account, until: (time: number) => void): Promise<string> {
  const response = await fetch(settings.satellite.loginUrl, {
    method: 'POST',
    body: new URLSearchParams({ grant_type: 'client_credentials', client_id: id, client_secret: secret }),
    signal: AbortSignal.timeout(PATIENCE),
  })
  if (response.status === 400 || response.status === 401) throw new Failure(403, 'satellite.account')
  if (!response.ok) throw new Error(`login: HTTP ${response.status}`)
  const { access_token, expires_in } = (await response.json()) as { access_token: string; expires_in: number }
  until(Date.now() + (expires_in - 30) * 1000)
  return access_token
}

/** One token serves all until shortly before its end: the service refuses those who ask for a new one each time. */
function tokenOf(account: Account): Promise<string> {
  const key = `${account.id} ${account.secret}`
  const known = logins.get(key)
  if (known && known.until > Date.now()) return known.token
  const login = { token: Promise.resolve(''), until: Infinity }
  login.token = logIn(account, until => void (login.until = until))
  login.token.catch(() => logins.delete(key))
  logins.set(key, login)
  return login.token
}

const forget = ({ id, secret }: Account) => void logins.delete(`${id} ${secret}`)

/** Sentinel-2 as the Copernicus Data Space serves it, by the farm's own account. */
export function copernicus(account: Account): Satellite {
  async function attempt(path: string, body: string): Promise<Response> {
    const headers = { authorization: `Bearer ${await tokenOf(account)}`, 'content-type': 'application/json' }
    const signal = AbortSignal.timeout(PATIENCE)
    return fetch(`${settings.satellite.url}/api/v1/${path}`, { method: 'POST', headers, body, signal })
  }

  async function ask(path: string, question: object): Promise<Response> {
    const body = JSON.stringify(question)
    let isRenewed = false
    for (let tries = 1; tries <= mostTries; tries++) {
      const response = await attempt(path, body).catch((error: unknown) => {
        if (error instanceof Failure) throw error
        console.warn('The satellite service:', error)
      })
      if (response?.ok) return response
      const told = await response?.text().catch(() => '')
      if (response?.status === 401 && !isRenewed) {
        forget(account)
        isRenewed = true
      } else if (response?.status === 401) throw new Failure(403, 'satellite.account')
      else if (response?.status === 403) throw new Failure(403, 'satellite.quota')
      else if (response?.status === 429) {
        // in milliseconds here, unlike elsewhere
        const wait = Number(response.headers.get('retry-after')) || 1000
        if (wait > PATIENCE) break
        await pause(wait)
      } else if (response && response.status < 500) {
        console.error(`The satellite service refuses ${path}: ${response.status} ${told}`)
        break
      } else if (tries < mostTries) await pause(500 * 2 ** tries)
    }
    throw down()
  }

  return {
    kinds: ['indices', 'photo'],

    async clearDays(land, from, to) {
      const next = new Date(Date.parse(to) + 86_400_000).toISOString()
      const response = await ask('statistics', {
        input: { bounds: { geometry: land }, data: [{ type: 'sentinel-2-l2a' }] },
        aggregation: {
          // a day that is cut short would be left out
          timeRange: { from: `${from}T00:00:00Z`, to: next },
          aggregationInterval: { of: 'P1D' },
          ...pixelsOf(boxOf(land)),
          evalscript: daysScript,
        },
      })
      const { data } = (await response.json()) as Statistics
      // the day would count as cloudy for good
      if (data.some(({ error }) => error?.type === 'TIMEOUT')) throw down()
      const days = data.flatMap(({ interval, outputs }) => {
        if (!outputs) return []
        const { mean, sampleCount, noDataCount } = outputs.clear.bands.B0.stats
        return { day: interval.from.slice(0, 10), clear: Number(mean), pixels: sampleCount - noDataCount }
      })
      // a pass may have met a part of the field alone
      const whole = Math.max(...days.map(({ pixels }) => pixels))
      return days.filter(({ clear, pixels }) => clear * pixels >= CLEAR * whole).map(({ day }) => day)
    },

    async picture(land, day, kind) {
      const box = boxOf(land)
      const timeRange = { from: `${day}T00:00:00Z`, to: `${day}T23:59:59Z` }
      const response = await ask('process', {
        // pixels that the outline crosses would be missing, were it named here
        input: {
          bounds: { geometry: around(box) },
          data: [{ type: 'sentinel-2-l2a', dataFilter: { timeRange } }],
        },
        output: { ...pixelsOf(box), responses: [{ identifier: 'default', format: { type: 'image/png' } }] },
        evalscript: scripts[kind],
      })
      return Buffer.from(await response.arrayBuffer())
    },
  }
}

function around({ north, south, east, west }: Box): Polygon {
  const corners = [
    [west, south],
    [east, south],
    [east, north],
    [west, north],
    [west, south],
  ]
  return { type: 'Polygon', coordinates: [corners] }
}
