import { asList, type OneOrMany } from '../../core/data/registry.ts'
import { filterMainInfoToDisplay } from '../../core/data/landBlocks.ts'
import { toDate } from '../../core/data/dates.ts'
import type { ProtectiveZone } from '../../eagri/data/codeLists/restrictions.ts'
import { extractCurrentParcelVersion } from '../../eagri/data/landBlockVersions.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { hectaresOn } from '../../fields/data/pastLand.ts'
import { fertilizersRulesList, fluidManures, type WaterDistance } from './tables/waterDistances.ts'

// What protective distances leave of a field. It warns and proposes; what is written down is up to the farmer.

/** What the land registry says of a field; zero where it says nothing. */
export interface ParcelParams {
  /** Hectares. */
  SIZE: number
  /** Degrees. */
  SKLONITOST: number
  /** Metres to the nearest surface water. */
  MINVZDALVODA: number
  /** Metres round the field. */
  OBVOD: number
}

interface BasicValue {
  KOD?: string
  HODNOTANUM?: number | string
  PLATNOSTOD?: string
  PLATNOSTDO?: string | null
}
type KnownField = Pick<Field, 'size' | 'parcel' | 'land_area' | 'can_update'> | undefined

/** By the registry's codes: of the parcel as it is now, else of its land block; with the hectares of the day of the work. */
export function getFieldInfo(field: KnownField, day: Date): Partial<ParcelParams> {
  if (!field) return {}
  const parcel = extractCurrentParcelVersion(field.parcel)
  const values = (parcel?.ZAKLADNI ?? field.land_area?.ZAKLADNI) as OneOrMany<BasicValue>
  const known = filterMainInfoToDisplay([...asList(values)]).map(({ KOD, HODNOTANUM }) => [KOD, Number(HODNOTANUM)])
  return { SIZE: hectaresOn(field, day) ?? 0, ...(Object.fromEntries(known) as Partial<ParcelParams>) }
}

export const parcelParams = (field: KnownField, day: Date): ParcelParams => ({
  SIZE: 0,
  SKLONITOST: 0,
  MINVZDALVODA: 0,
  OBVOD: 0,
  ...getFieldInfo(field, day),
})

export type Zone = Partial<Omit<ProtectiveZone, 'hash'>> & { hash: string }

export interface UsedProduct {
  input_type?: string | undefined
  input_name?: string | null | undefined
  /** What the register restricts; known once the product has been looked up. */
  input_info?: { pasma?: readonly Zone[] } | null | undefined
  protection?: { selected_rules?: readonly string[] | null | undefined } | null | undefined
  fertilizer?: { selected_rules?: readonly string[] | null | undefined } | null | undefined
}

/** The product's zones, with the distances that hold for this class of nozzles. */
export const zonesWith = (nozzles: string | null | undefined, { input_info }: UsedProduct): Zone[] =>
  (input_info?.pasma ?? []).map(zone => {
    const metres = zone.vzdalenost ? undefined : zone.tabulka?.[nozzles ?? '']
    return metres === undefined || metres === null ? zone : { ...zone, vzdalenost: Number(metres) }
  })

/** Those that the farmer has marked as his. */
export const chosenZones = (inputs: readonly UsedProduct[], nozzles: string | null | undefined): Zone[] =>
  inputs
    .filter(input => input.input_type === 'protection')
    .flatMap(input => zonesWith(nozzles, input).filter(({ hash }) => input.protection?.selected_rules?.includes(hash)))

export const chosenDistances = (inputs: readonly UsedProduct[]): WaterDistance[] =>
  inputs
    .filter(input => input.input_type === 'fertilizer')
    .flatMap(input => input.fertilizer?.selected_rules ?? [])
    .flatMap(id => fertilizersRulesList.find(rule => rule.id === id) ?? [])

export const isSpecificFertilizer = ({ input_type, input_name }: UsedProduct): boolean =>
  input_type === 'fertilizer' && fluidManures.some(word => input_name?.toLowerCase().includes(word))

const FROM_WATER = 'povrchová voda'
const FROM_EDGE = 'okraj pozemku'

/** A distance from water that holds however steep the land is; the length of the shore matters to it. */
export const isAlongWater = ({ od, svazitost }: { od?: string; svazitost?: number }): boolean =>
  od === FROM_WATER && !svazitost

/** The land is too steep and too near to water for what the rule demands. */
export const forbids = (rule: { svazitost?: number; vzdalenost?: number; od?: string }, land: ParcelParams): boolean =>
  rule.svazitost !== undefined &&
  rule.vzdalenost !== undefined &&
  rule.od === FROM_WATER &&
  land.SKLONITOST > rule.svazitost &&
  land.MINVZDALVODA < rule.vzdalenost

/** Distances that concern one of the fields at least. */
export function offeredDistances(land: readonly ParcelParams[], inputs: readonly UsedProduct[]): WaterDistance[] {
  const manured = inputs.some(isSpecificFertilizer)
  return fertilizersRulesList.filter(rule =>
    rule.svazitost === undefined
      ? land.some(({ MINVZDALVODA }) => MINVZDALVODA < rule.vzdalenost)
      : manured && land.some(field => forbids(rule, field)),
  )
}

/** Whether the product may be used on the field at all with these nozzles. */
export const canKeep = (zones: readonly Zone[], land: ParcelParams): boolean =>
  !zones.some(zone => forbids(zone, land) || (zone.tabulka && zone.vzdalenost === undefined))

interface Kept {
  zones: readonly Zone[]
  distances: readonly WaterDistance[]
  /** Metres of the field's edge along water. */
  waterLength: number
  /** Hectares that lie in protected zones of water sources. */
  protectedArea: number
}
export interface CoverableArea {
  /** Hectares. */
  area: number
  /** A strip along the water counts. */
  waterLength: boolean
}

/**
 * Hectares that are left to be treated. The field is taken as a square; a strip that is wider than half of it leaves
 * nothing.
 */
export function maxCoveredArea(
  land: ParcelParams,
  { zones, distances, waterLength, protectedArea }: Kept,
): CoverableArea {
  const size = Math.max(0, land.SIZE - protectedArea)
  const furthest = (from: string) =>
    Math.max(0, ...zones.filter(zone => !zone.svazitost && zone.od === from).map(zone => zone.vzdalenost ?? 0))
  const edge = furthest(FROM_EDGE)
  const fromWater = Math.max(furthest(FROM_WATER), ...distances.map(rule => rule.vzdalenost))
  const within = fromWater - land.MINVZDALVODA
  if (!edge && within <= 0) return { area: size, waterLength: false }

  const metres = 10_000 * size
  const strip = metres - Math.max(0, Math.sqrt(metres) - 2 * edge) ** 2
  const alongWater = within > 0 && within >= edge
  const lost = strip + (alongWater ? (within - edge) * waterLength : 0)
  return { area: Math.min(size, Math.max(0, size - lost / 10_000)), waterLength: alongWater }
}

/** A zone that protects a source of water, as far as it reaches into the land block. */
export interface WaterSourceZone {
  KATEGORIEOPVZ: string
  /** Hectares. */
  VYMPREKRYV: number | string
  PLATNOSTOD?: string | null
  PLATNOSTDO?: string | null
}

export function getOpvzOptions(field: KnownField, day: Date = new Date()): WaterSourceZone[] {
  const holds = ({ PLATNOSTOD, PLATNOSTDO }: WaterSourceZone) => {
    const [begin, end] = [toDate(PLATNOSTOD), toDate(PLATNOSTDO)]
    return !!begin && begin < day && (!end || end > day)
  }
  return asList(field?.land_area?.OPVZ as OneOrMany<WaterSourceZone>).filter(holds)
}
