import { setTimeout as pause } from 'node:timers/promises'
import type { Polygon } from 'geojson'
import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { type Land, partsOf } from '../../core/data/geometry/index.ts'
import { Failure } from '../../platform/data.ts'
import { download, faultOf, settings } from '../../platform/server.ts'
import { type Box, boxOf, pixelsOf } from '../data/box.ts'
import { sum } from '../data/doses.ts'
import { shownRange } from '../data/shownRange.ts'
import type { Kind } from './kinds.ts'
import { readPng } from './png.ts'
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
/** For all tries of a question together. */
const PATIENCE = 60_000
const mostTries = 5

interface Login {
  token: Promise<string>
  until: number
}
const keyOf = ({ id, secret }: Account) => `${id} ${secret}`
const logins = new Map<string, Login>()
/** Until when the service has told an account to wait. */
const resting = new Map<string, number>()

async function logIn({ id, secret }: Account, until: (time: number) => void): Promise<string> {
  const response = await download(settings.satellite.loginUrl, {
    method: 'POST',
    body: new URLSearchParams({ grant_type: 'client_credentials', client_id: id, client_secret: secret }),
    patience: PATIENCE / 2,
  })
  if (response.status === 400 || response.status === 401) throw new Failure(403, 'satellite.account')
  if (!response.ok) throw new Error(`login: HTTP ${response.status}`)
  const { access_token, expires_in } = (await response.json()) as { access_token?: string; expires_in: number }
  if (!access_token) throw new Error('login: no token')
  until(Date.now() + (expires_in - 30) * 1000)
  return access_token
}

/** One token serves all until shortly before its end: the service refuses those who ask for a new one each time. */
function loginOf(account: Account): Login {
  const key = keyOf(account)
  const known = logins.get(key)
  if (known && known.until > Date.now()) return known
  const login: Login = { token: Promise.resolve(''), until: Infinity }
  login.token = logIn(account, until => void (login.until = until))
  login.token.catch(() => forget(account, login))
  logins.set(key, login)
  return login
}

/** Others who were refused with the same token may have a new one by now, which must stay. */
function forget(account: Account, login: Login | undefined): void {
  if (logins.get(keyOf(account)) === login) logins.delete(keyOf(account))
}

/** Fails with the reason if the service doesn't take the account, or doesn't answer. */
export async function checkAccount(account: Account): Promise<void> {
  try {
    await loginOf(account).token
  } catch (error) {
    if (error instanceof Failure) throw error
    console.warn('The satellite service:', faultOf(error))
    throw new Failure(503, 'satellite.notChecked')
  }
}

/** Sentinel-2 as the Copernicus Data Space serves it, by the farm's own account. */
export function copernicus(account: Account): Satellite {
  /** `read` fails on what is no whole answer, also where the service calls it one. */
  async function ask<T>(path: string, question: object, read: (response: Response) => Promise<T>): Promise<T> {
    const body = JSON.stringify(question)
    const end = Date.now() + PATIENCE
    const rest = async (until: number) => {
      if (until > end) throw down()
      await pause(Math.max(0, until - Date.now()))
    }
    let isRenewed = false
    for (let tries = 1; tries <= mostTries && Date.now() < end; tries++) {
      await rest(resting.get(keyOf(account)) ?? 0)
      let login: Login | undefined
      let response: Response | undefined
      try {
        login = loginOf(account)
        const headers = { authorization: `Bearer ${await login.token}`, 'content-type': 'application/json' }
        const patience = Math.max(1, end - Date.now())
        response = await download(`${settings.satellite.url}/api/v1/${path}`, {
          method: 'POST',
          headers,
          body,
          patience,
        })
        if (response.ok) return await read(response)
      } catch (error) {
        if (error instanceof Failure) throw error
        console.warn(`The satellite service, ${path}:`, faultOf(error))
      }
      if (response?.status === 401 && !isRenewed) {
        forget(account, login)
        isRenewed = true
      } else if (response?.status === 401) throw new Failure(403, 'satellite.account')
      else if (response?.status === 403) throw new Failure(403, 'satellite.quota')
      else if (response?.status === 429) {
        // in milliseconds here, unlike elsewhere
        const wait = Number(response.headers.get('retry-after')) || 1000
        resting.set(keyOf(account), Date.now() + wait)
      } else if (response && !response.ok && response.status < 500) {
        console.error(`The satellite service refuses ${path}: HTTP ${response.status}`)
        break
      } else if (tries < mostTries) await rest(Date.now() + 250 * 2 ** tries)
    }
    throw down()
  }

  return {
    kinds: ['indices', 'photo'],

    async clearDays(land, from, to) {
      const next = new Date(Date.parse(to) + 86_400_000).toISOString()
      const question = {
        input: { bounds: { geometry: land }, data: [{ type: 'sentinel-2-l2a' }] },
        aggregation: {
          // a day that is cut short would be left out
          timeRange: { from: `${from}T00:00:00Z`, to: next },
          aggregationInterval: { of: 'P1D' },
          ...pixelsOf(boxOf(land)),
          evalscript: daysScript,
        },
      }
      const data = await ask('statistics', question, async response => {
        const { data: rows } = (await response.json()) as Partial<Statistics>
        if (!Array.isArray(rows)) throw new TypeError('No list of days')
        return rows
      })
      const dayOfRow = ({ interval }: Statistics['data'][number]) => interval.from.slice(0, 10)
      const open = data.filter(({ error }) => error).map(dayOfRow)
      if (open.length && open.length === data.length) throw down()
      const days = data.flatMap(row => {
        if (!row.outputs || row.error) return []
        const { mean, sampleCount, noDataCount } = row.outputs.clear.bands.B0.stats
        return { day: dayOfRow(row), clear: Number(mean), met: 1 - noDataCount / sampleCount }
      })
      // a pass may have met a part of the field alone, also when it is the only one that is asked for
      const whole = Math.max(shareWithin(land), ...days.map(({ met }) => met))
      const clear = days.filter(each => each.clear * each.met >= CLEAR * whole).map(({ day }) => day)
      return { clear, open }
    },

    async picture(land, day, kind) {
      const box = boxOf(land)
      const timeRange = { from: `${day}T00:00:00Z`, to: `${day}T23:59:59Z` }
      const question = {
        // pixels that the outline crosses would be missing, were it named here
        input: {
          bounds: { geometry: around(box) },
          data: [{ type: 'sentinel-2-l2a', dataFilter: { timeRange } }],
        },
        output: { ...pixelsOf(box), responses: [{ identifier: 'default', format: { type: 'image/png' } }] },
        evalscript: scripts[kind],
      }
      return ask('process', question, async response => {
        const file = Buffer.from(await response.arrayBuffer())
        readPng(file)
        return file
      })
    },
  }
}

/**
 * The share of the pixels in the box that surely belong to the land. Whether those count that its outline crosses is the
 * service's affair.
 */
function shareWithin(land: Land): number {
  const box = boxOf(land)
  const { width, height } = pixelsOf(box)
  const [perEast, perNorth] = [width / (box.east - box.west), height / (box.north - box.south)]
  const crossed = partsOf(land)
    .flatMap(part => part.coordinates)
    .flatMap(ring =>
      ring.slice(1).map(([x = 0, y = 0], i) => {
        const [fromX = 0, fromY = 0] = ring[i]!
        return Math.abs(x - fromX) * perEast + Math.abs(y - fromY) * perNorth
      }),
    )
  return hectares(land) / hectares(around(box)) - sum(crossed) / (width * height)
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
