import { t } from '../../platform/data.ts'
import { type DateLike, dayOf, toDate } from './dates.ts'
import { type Dated, isOpenEnd, asList, type OneOrMany, type Overlapping, validOn } from './registry.ts'

/** A measured property of a land block: slope, height, distance from water. */
export interface BasicItem extends Dated {
  KOD?: string | null
  HODNOTAINT?: string | number | null
}

/** What the land registry says of a block, as far as the helpers read it. */
export interface LandBlock extends Dated {
  CTVEREC?: string | null
  ZKOD?: string | null
  KULTURA?: string | null
  KULTURANAZEV?: string | null
  VYMERA?: string | number | null
  PREKRYVKATUZE?: OneOrMany<Overlapping & { KUNAZEV?: string | null }>
  ZAKLADNI?: OneOrMany<BasicItem>
}

type Version = Pick<LandBlock, 'KULTURA' | 'KULTURANAZEV' | 'PLATNOSTOD' | 'PLATNOSTDO' | 'VYMERA'> & {
  geometry?: unknown
  polygon?: unknown
}

export interface FieldOnBlock {
  size?: number | string | null
  covered_area?: number | string | null
  land_area?: LandBlock | null
  /** The block's versions, oldest first. */
  land_area_hist?: readonly Version[] | null
  geometry?: unknown
  polygon?: unknown
}

/** The records that hold in some part of the year. */
export function filterBySeason<T extends object>(
  records: readonly T[] | null | undefined,
  year: number | string,
  startKey = 'PLATNOSTOD',
  endKey = 'PLATNOSTDO',
): T[] {
  if (!Array.isArray(records)) return []
  const [first, last] = [`${year}-01-01`, `${year}-12-31`]
  return (records as readonly T[]).filter(record => {
    const { [startKey]: from, [endKey]: to } = record as Record<string, DateLike>
    const start = dayOf(from)
    return start !== '' && start <= last && (start >= first || !to || dayOf(to) >= first)
  })
}

/** Moves the field itself to the version of its land block that held on the day; without one to the last. */
export function transformFieldByDate<F extends FieldOnBlock>(field: F, date: Date | string): F {
  const versions = field.land_area_hist
  if (!Array.isArray(versions) || !versions.length) return field
  const [last, ...former] = [...(versions as readonly Version[])].reverse()
  const version = former.find(earlier => validOn(earlier, date)) ?? last!
  const { KULTURA, KULTURANAZEV, PLATNOSTOD, PLATNOSTDO, VYMERA } = version
  field.land_area = { ...field.land_area, KULTURA, PLATNOSTOD, PLATNOSTDO, VYMERA }
  if (KULTURANAZEV) field.land_area.KULTURANAZEV = KULTURANAZEV
  return Object.assign(field, {
    geometry: version.geometry ?? field.geometry,
    polygon: version.polygon ?? field.polygon,
    size: Number(VYMERA),
  })
}

/** Number of the way of farming (conventional, organic, in conversion); -1 where the registry has none. */
export function getTypeFromLandArea(items: OneOrMany<BasicItem>): number {
  const type = asList(items)
    .filter(item => item.KOD === 'EKO')
    .at(-1)
  const code = Number.parseInt(String(type?.HODNOTAINT), 10)
  return Number.isNaN(code) ? -1 : code
}

export interface LandSum {
  number: number
  unit: 'ha'
  title: string | null | undefined
}
export interface LandStats {
  land_area_ha: number
  /** By land use. */
  land_area_types: Record<string, LandSum>
  /** By way of farming, then by land use. */
  fieldTypes?: Record<number, Record<string, LandSum>>
}

/** How much land the fields had on that day. The fields given stay as they are. */
export function createStats(fields: readonly FieldOnBlock[], date: Date | string): LandStats {
  const stats: LandStats = { land_area_ha: 0, land_area_types: {} }
  for (const field of fields) {
    const { covered_area, size, land_area } = transformFieldByDate({ ...field }, date)
    const hectares = Number(covered_area || size || land_area?.VYMERA) || 0
    const landUse = land_area?.KULTURA ?? ''
    const add = (sums: Record<string, LandSum>) => {
      sums[landUse] ??= { number: 0, unit: 'ha', title: land_area?.KULTURANAZEV }
      sums[landUse].number += hectares
    }
    stats.land_area_ha += hectares
    add(stats.land_area_types)
    stats.fieldTypes ??= {}
    add((stats.fieldTypes[getTypeFromLandArea(land_area?.ZAKLADNI)] ??= {}))
  }
  return stats
}

const units = new Map([
  ['SKLONITOST', '°'],
  ['SVAZITOST', '°'],
  ['OBVOD', ' m'],
  ['MINVZDALVODA', ' m'],
  ['NADMVYSKA', ' m'],
  ['HRANA', ' m'],
  ['VODAPREKRYVSVAZITE', ' ha'],
])
export const getMainInfoUnit = (code: string): string => units.get(code) ?? ' '

const shown = ['OBVOD', 'MINVZDALVODA', 'SKLONITOST', 'SVAZITOST', 'VODAPREKRYVSVAZITE', 'NADMVYSKA']

/** What the screens of a field show of its land as it is now, whatever season is chosen. */
export function filterMainInfoToDisplay<I extends BasicItem>(items: readonly I[], now?: Date): I[]
export function filterMainInfoToDisplay<I extends BasicItem>(
  items: readonly I[] | null | undefined,
  now?: Date,
): I[] | undefined
export function filterMainInfoToDisplay<I extends BasicItem>(
  items: readonly I[] | null | undefined,
  now = new Date(),
): I[] | undefined {
  return items?.filter(
    ({ KOD, PLATNOSTOD, PLATNOSTDO }) =>
      shown.includes(KOD ?? '') && toDate(PLATNOSTOD)! < now && (isOpenEnd(PLATNOSTDO) || toDate(PLATNOSTDO)! > now),
  )
}

export function getErosionCategory(code: string | null | undefined): string | undefined {
  if (code === '1') return t('packages.farm-lib.FieldHelpers.erosionCategories.high')
  if (code === '2') return t('packages.farm-lib.FieldHelpers.erosionCategories.mild')
  if (code === '3') return t('packages.farm-lib.FieldHelpers.erosionCategories.notEndangered')
  return undefined
}

/** Code of a soil-ecological unit as it is usually written, "5.01.00". */
export const formatBPEJ = (code: string): string => [code.slice(0, -4), code.slice(-4, -2), code.slice(-2)].join('.')
