import { orProj4 } from '../../../core/data/geometry/index.ts'
import { doubledArea } from '../../../core/data/geometry/rings.ts'
import { LandTypes } from '../../../eagri/data/codeLists/index.ts'
import { Failure } from '../../../platform/data.ts'
import { download, settings, shareOfService } from '../../../platform/server.ts'
import { type Plat, platId } from '../../data/plats.ts'

/** Layers of the office's open map service. */
const [PARCELS, AREAS] = [5, 7]
/** The national grid. The service turns it into degrees without the shift that a parcel's place needs. */
const GRID = '5514'
const BUILDING = 1

/** Corners in metres of the national grid. */
type Ring = readonly (readonly [x: number, y: number])[]
interface Feature {
  attributes: Record<string, string | number | null>
  geometry?: { rings?: Ring[] }
}
interface Page {
  features?: Feature[]
  exceededTransferLimit?: boolean
  error?: { message?: string }
}

/** Whoever overloads the service is shut out of it. */
const MOST_AT_ONCE = 4
let running = 0
const waiting: (() => void)[] = []
async function inTurn<T>(ask: () => Promise<T>): Promise<T> {
  if (running >= MOST_AT_ONCE) await new Promise<void>(resolve => waiting.push(resolve))
  else running++
  try {
    return await ask()
  } finally {
    // whoever asked last looks at a map; the land of a whole farm, which was asked for before, can wait
    const next = waiting.pop()
    if (next) next()
    else running--
  }
}

async function askPage(layer: number, asked: Record<string, string>): Promise<Page> {
  try {
    const response = await download(`${settings.cadastre.mapUrl}/${layer}/query`, {
      method: 'POST',
      body: new URLSearchParams({ f: 'json', ...asked }),
      patience: 20_000,
    })
    const page = (await response.json()) as Page
    // refusals come as successes
    if (!page.features) throw new Error(page.error?.message ?? `It answered with ${response.status}`)
    return page
  } catch (fault) {
    console.error('The map service of the cadastre:', fault)
    throw new Failure(503, 'cadastre.land.silent')
  }
}

/** Many times what the land of the largest farms takes. Somebody may look through the whole country, and others would wait. */
const mayAsk = shareOfService({ inDay: 20_000 })

/** All that fits, in as many pages as the service makes of it. */
async function askAll(layer: number, asked: Record<string, string>): Promise<Feature[]> {
  const features: Feature[] = []
  for (;;) {
    if (!mayAsk()) throw new Failure(429, 'common.tooManyTries')
    const page = await inTurn(() => askPage(layer, { ...asked, resultOffset: String(features.length) }))
    features.push(...page.features!)
    if (!page.exceededTransferLimit || !page.features!.length) return features
  }
}

const names = new Map<string, string>()
async function nameAreas(codes: readonly string[]): Promise<void> {
  const unknown = codes.filter(code => !names.has(code))
  if (!unknown.length) return
  const where = `kod IN (${unknown.join()})`
  const found = await askAll(AREAS, { where, outFields: 'kod,nazev', orderByFields: 'kod', returnGeometry: 'false' })
  for (const { attributes } of found) names.set(String(attributes.kod), String(attributes.nazev))
}

const PARCEL_FIELDS =
  'id,kmenovecislo,poddelenicisla,druhcislovanikod,vymeraparcely,druhpozemkukod,katastralniuzemi,platido'

async function askParcels(asked: Record<string, string>): Promise<Plat[]> {
  const whole = { outFields: PARCEL_FIELDS, outSR: GRID, returnGeometry: 'true', orderByFields: 'id' }
  const found = (await askAll(PARCELS, { ...whole, ...asked })).filter(
    ({ attributes, geometry }) => geometry?.rings?.length && !(Number(attributes.platido ?? Infinity) < Date.now()),
  )
  await nameAreas([...new Set(found.map(({ attributes }) => String(attributes.katastralniuzemi)))])
  return found.map(platOf)
}

function platOf({ attributes: told, geometry }: Feature): Plat {
  const cuzk_id_2 = String(told.id)
  const [area, kind] = [String(told.katastralniuzemi), String(told.druhpozemkukod)]
  const building = told.druhcislovanikod === BUILDING ? 'st. ' : ''
  return {
    _id: platId(cuzk_id_2),
    cuzk_id_2,
    plat_code: `${building}${told.kmenovecislo}${told.poddelenicisla ? `/${told.poddelenicisla}` : ''}`,
    land_type: kind,
    land_type_name: LandTypes.getLandTypeById(kind)?.text ?? kind,
    cadastral_area_code: area,
    cadastral_area_name: names.get(area) ?? area,
    area: Number(told.vymeraparcely),
    polygon: { type: 'Polygon', coordinates: outlineOf(geometry!.rings!) },
  }
}

/** A centimetre. */
const degrees = (value: number) => Math.round(value * 1e7) / 1e7

/** The outer ring first, then the holes, which run the other way round. A parcel is one piece of land. */
function outlineOf(rings: readonly Ring[]): number[][][] {
  const outer = rings.reduce((one, other) => (Math.abs(doubledArea(other)) > Math.abs(doubledArea(one)) ? other : one))
  const holes = rings.filter(ring => doubledArea(ring) * doubledArea(outer) < 0)
  return [outer, ...holes].map(ring =>
    ring.map(([x, y]) => {
      const { lat, lng } = orProj4.jstskToWgs84(y, x)
      return [degrees(lng), degrees(lat)]
    }),
  )
}

/** A parcel's number in its area, as the service keeps it. */
function condition(code: string): string | undefined {
  const [, building, stem, part] = /^(st\. )?(\d{1,5})(?:\/(\d{1,3}))?$/.exec(code) ?? []
  if (!stem) return undefined
  const series = `druhcislovanikod = ${building ? BUILDING : 2}`
  return `(${series} AND kmenovecislo = ${stem} AND poddelenicisla ${part ? `= ${part}` : 'IS NULL'})`
}
/** Conditions in one question. */
const MOST_NAMED = 100

async function inParts(conditions: readonly string[], where: (some: readonly string[]) => string): Promise<Plat[]> {
  const parts: Promise<Plat[]>[] = []
  for (let i = 0; i < conditions.length; i += MOST_NAMED)
    parts.push(askParcels({ where: where(conditions.slice(i, i + MOST_NAMED)) }))
  return (await Promise.all(parts)).flat()
}

/** The cadastral office's parcels with their outlines and kinds of land: open data, asked for without a key. */
export const mapService = {
  /** Those that reach into a square of the national grid. */
  within: (west: number, south: number, side: number): Promise<Plat[]> =>
    askParcels({
      where: '1=1',
      geometry: [west, south, west + side, south + side].join(),
      geometryType: 'esriGeometryEnvelope',
      inSR: GRID,
      spatialRel: 'esriSpatialRelIntersects',
    }),
  byIds: (ids: readonly string[]): Promise<Plat[]> =>
    inParts(
      ids.filter(id => /^\d{1,18}$/.test(id)),
      some => `id IN (${some.join()})`,
    ),
  byCodes: (area: string, codes: readonly string[]): Promise<Plat[]> =>
    /^\d{6}$/.test(area)
      ? inParts(
          codes.flatMap(code => condition(code) ?? []),
          some => `katastralniuzemi = ${area} AND (${some.join(' OR ')})`,
        )
      : Promise.resolve([]),
}
