import { Units } from '../../../core/data/units.ts'
import { asList } from '../../../core/data/registry.ts'
import { md5 } from './md5.ts'
import { plantsIn } from './restrictionPlants.ts'
import type { Product, ProtectiveZoneRow, RestrictionItem } from './protections.ts'

// The register tells restrictions in free Czech text. The phrases below are the ones that it uses.

export type MeasuredFrom = 'povrchová voda' | 'okraj pozemku' | 'nezemědělská půda'

interface Limits {
  /** Metres to keep. */
  vzdalenost?: number
  od?: MeasuredFrom
  /** Degrees of slope from which the rest holds. */
  svazitost?: number
  /** Metres to keep by class of nozzle: "BEZ_REDUKCE", "TRYSKA_50". */
  tabulka?: Record<string, unknown>
}

interface Zone {
  limits: Limits
  plants?: string[] | undefined
  rule: string
}

/** A protective zone, with all the texts of the register that ask for it. */
export interface ProtectiveZone extends Limits {
  rules: string[]
  /** Crops that it holds for; without any it holds for all. */
  rostliny?: string[]
  /** Of the first rule's text: by this a record remembers which zones were chosen. */
  hash: string
  id: number
}

export interface Restrictions {
  pasma: ProtectiveZone[]
  /** The product may not be used near sources of drinking water (second-degree zones). */
  OP2?: true
}

const NO_RESTRICTION = 'Bez označení'

/** What the register says of the product, each restriction once. */
export function plantsProtectionToInfo(product: Product | null | undefined): RestrictionItem[] {
  const items = new Map<string, RestrictionItem>()
  const entries = asList(product?.ROZHODNUTI).flatMap(decision => asList(decision?.UDAJE))
  for (const { ZKR, VYZNAM, POZNAMKA, OCHRANNA_PASMA } of entries) {
    const _id = [ZKR, VYZNAM, POZNAMKA].map(part => part ?? '').join('---')
    if (VYZNAM !== NO_RESTRICTION && !items.has(_id)) items.set(_id, { _id, ...(OCHRANNA_PASMA && { OCHRANNA_PASMA }) })
  }
  return [...items.values()]
}

export function parsePlantsProtectionInfo(items: readonly RestrictionItem[]): Restrictions {
  const told = items.filter(({ _id }) => concernsDistances(_id))
  const nearWater = told.filter(({ _id }) => _id.includes('OP'))
  const forbidden = nearWater.some(({ _id }) => !/\D\d{1,3}\s*[%mcCM|]/.test(_id))
  const zones = told.filter(item => !nearWater.includes(item)).flatMap(zonesOf)
  return { pasma: grouped(zones), ...(forbidden && { OP2: true }) }
}

export const PlantsProtectionInfoParser = { plantsProtectionToInfo, parsePlantsProtectionInfo }

const concernsDistances = (text: string) => /SPe3|Spe3|SPe2|DO|OP/.test(text) && /\d\s*[%m]|Struk|ochranném/.test(text)

/** The first rule that fits a text decides. */
function zonesOf(item: RestrictionItem): Zone[] {
  const text = item._id
  const [, meaning = '', ...rest] = text.split('---')
  const note = rest.join('---')
  const zone = (limits: Limits, plants?: string[]): Zone[] => [{ limits, plants, rule: text }]

  if (/sva[žš]/.test(text)) {
    const slope = numberIn(text, /(\d{1,3})\s*(?:°|stupně)/)
    const distance = numberIn(text, /(?:<|než|nejméně|použití|pásu)\s*(\d{1,3})\s*m/)
    return zone(
      { ...found('svazitost', slope), ...found('vzdalenost', distance), od: 'povrchová voda' },
      plantsIn(note),
    )
  }
  if (text.includes('tabulce')) return asList(item.OCHRANNA_PASMA).flatMap(row => tableZone(row, text, note))
  const metres = () => found('vzdalenost', numberIn(text, /(\d{1,3})\s*m/))
  if ([note, meaning].some(part => part.startsWith('Ochranná vzdálenost')))
    return zone({ ...metres(), ...found('od', edgeOrWater(text, 'od okraje', 'od povrchové')) })
  if (text.includes('Dodržte ochranné pásmo') && !text.includes('%'))
    return zone({ ...metres(), ...found('od', originIn(text)) }, plantsIn(note))
  if (text.includes('%')) return zone({ ...nozzleTable(text), ...found('od', originIn(text)) }, plantsIn(note))
  const fromWater = numberIn(
    note,
    /Při aplikaci.*je nutné dodržovat vzdálenost minimálně (\d{1,3}).*m od vodních ploch a toků./,
  )
  return fromWater === undefined ? [] : zone({ vzdalenost: fromWater, od: 'povrchová voda' })
}

function numberIn(text: string, pattern: RegExp): number | undefined {
  const digits = pattern.exec(text)?.[1]
  return digits === undefined ? undefined : Number(digits)
}

const found = <K extends keyof Limits>(name: K, value: Limits[K]): Pick<Limits, K> | object =>
  value === undefined ? {} : { [name]: value }

const edgeOrWater = (text: string, edge: string, water: string): MeasuredFrom | undefined =>
  text.includes(edge) ? 'okraj pozemku' : text.includes(water) ? 'povrchová voda' : undefined

function originIn(text: string): MeasuredFrom | undefined {
  if (text.includes('zhledem k povrch')) return 'povrchová voda'
  if (text.includes('vzhledem k nezem')) return 'nezemědělská půda'
  return text.includes('od okraje') ? 'okraj pozemku' : undefined
}

/** A row of the register's own table: metres for each class of nozzle that may be used at all. */
function tableZone(row: ProtectiveZoneRow, text: string, note: string): Zone[] {
  const allowed = Units.DRIFT_REDUCTIONS.filter(({ value }) => !Number.isNaN(Number.parseFloat(String(row[value]))))
  if (!allowed.length) return []
  const tabulka = Object.fromEntries(allowed.map(({ value }) => [value, row[value]]))
  const sentence = Units.DRIFT_REDUCTIONS.map(({ value, label }) => {
    const distance = value in tabulka ? `dodržte vzdálenost ${String(tabulka[value])}m` : 'nelze'
    return `trysky s redukcí úletu ${label}: ${distance}`
  }).join(', ')
  const od = edgeOrWater(note, 'vzdálenost od okraje', 'vzdálenost od povrchové')
  return [
    {
      limits: { ...found('od', od), tabulka },
      plants: row.PLODINY_TEXT?.split(', '),
      rule: `${text}: ${sentence}.`,
    },
  ]
}

/** Reads "bez redukce 4 m, 50 % 4 m, 75 %, 90 % 0 m": a distance holds for all the nozzles named before it. */
function nozzleTable(text: string): Pick<Limits, 'tabulka'> {
  const tabulka: Record<string, number> = {}
  let waiting: string[] = []
  let nozzles = false
  for (const [, digits, unit] of text.matchAll(/(\d{1,3})\s*([m%])/g)) {
    if (unit === '%') {
      nozzles = true
      waiting.push(`TRYSKA_${Number(digits)}`)
      continue
    }
    if (!nozzles) tabulka.BEZ_REDUKCE = Number(digits)
    for (const nozzle of waiting) tabulka[nozzle] = Number(digits)
    waiting = []
  }
  // named last and without a distance: with these none has to be kept
  for (const nozzle of waiting) tabulka[nozzle] = 0
  return Object.keys(tabulka).length ? { tabulka } : {}
}

/** Zones with the same limits are one, whatever texts they come from. */
function grouped(zones: readonly Zone[]): ProtectiveZone[] {
  const groups = new Map<string, ProtectiveZone>()
  for (const { limits, plants, rule } of zones) {
    if (!Object.keys(limits).length) continue
    const key = JSON.stringify(limits)
    const group = groups.get(key)
    if (!group) {
      const id = groups.size
      groups.set(key, { ...limits, rules: [rule], ...(plants && { rostliny: plants }), hash: md5(rule), id })
      continue
    }
    group.rules.push(rule)
    if (plants) group.rostliny = [...(group.rostliny ?? []), ...plants]
  }
  return [...groups.values()]
}
