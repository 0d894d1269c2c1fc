import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { sampleLand } from '../../../cadastre/data/sampleLand.ts'
import { latinise } from '../../../platform/data.ts'
import type { LandArea } from '../../../fields/data/schemas/fields.ts'
import { type DeclaredCrop, type Portal, type PortalAccount, type PortalBlock, portalFailure } from './portal.ts'
import type { ParcelOverlap } from '../../data/schemas/landBlocks.ts'
import { outlineIn } from '../landBlocks/outlines.ts'
import { takeReport } from './sampleReports.ts'
import { soilTestsOf } from './sampleSoil.ts'
import { settings } from '../../../platform/server.ts'
import { largeFarm } from './village/largeFarm.ts'
import type { Village, VillageBlock, VillageFarm } from './village.ts'

let known: Village | undefined
function village(): Village {
  if (known) return known
  const drawn = JSON.parse(readFileSync(join(import.meta.dirname, 'village', 'village.json'), 'utf8')) as Village
  return (known = settings.sampleSize === 'large' ? { ...drawn, blocks: [...drawn.blocks, ...largeFarm()] } : drawn)
}

const RAPE = '260'
/** Crops by their codes in the register, in the order in which they follow each other; half are sown in autumn. */
const rotation = [
  { crop: RAPE, autumn: true },
  { crop: '105', autumn: true }, // winter wheat
  { crop: '96', autumn: false }, // spring barley
  { crop: '433', autumn: false }, // maize for silage
  { crop: '97', autumn: true }, // winter barley
  { crop: '417', autumn: false }, // peas
] as const
const grass = '426'
const seasons = () => (settings.sampleSize === 'large' ? 10 : 3)

const sownIn = (step: number, year: number) => rotation[(((year - 2000 + step) % 6) + 6) % 6]!

/** A crop holds until the next one is sown: rape in August of the year before, others in October or from January. */
function beginning(step: number, year: number): Date {
  const { crop, autumn } = sownIn(step, year)
  if (crop === RAPE) return new Date(year - 1, 7, 15)
  return autumn ? new Date(year - 1, 9, 1) : new Date(year, 0, 1)
}

export function cropsOf(block: Pick<VillageBlock, 'id' | 'grass' | 'step'>, now = new Date()): DeclaredCrop[] {
  const first = now.getFullYear() - seasons() + 1
  if (block.grass) return [{ id: `${block.id}-0`, crop: grass, from: new Date(2015, 0, 1) }]
  const years = Array.from({ length: seasons() + 1 }, (_, i) => first + i)
  return years
    .filter(year => beginning(block.step, year) <= now)
    .map(year => ({
      id: `${block.id}-${year}`,
      crop: sownIn(block.step, year).crop,
      from: beginning(block.step, year),
      to: new Date(beginning(block.step, year + 1).getTime() - 1),
    }))
}

const since = '2015-05-01'

/** Zones around sources of drinking water, by category, with the share of the block that lies in them. */
function protectedWater({ water, grass }: VillageBlock): [category: string, share: number][] {
  if (water > 150 || (water < 20 && !grass)) return []
  return water < 20
    ? [
        ['10', 0.05],
        ['20', 0.7],
      ]
    : [['20', 0.4]]
}

function recordOf(block: VillageBlock, farm: VillageFarm): LandArea {
  const dated = { PLATNOSTOD: since, PLATNOSTDO: null }
  const whole = { ...dated, VYMPREKRYV: String(block.area) }
  const basic = (KOD: string, value: number) => ({
    ...dated,
    KOD,
    HODNOTANUM: String(value),
    HODNOTAINT: String(Math.round(value)),
  })
  const [code = '', name = ''] = block.districts.toSorted((one, other) => other[2] - one[2])[0] ?? []
  const use = block.grass ? ['T', '7', 'trvalý travní porost'] : ['R', '2', 'standardní orná půda']
  return {
    IDDPB: block.id,
    ZKOD: block.code,
    CTVEREC: block.square,
    VYMERA: String(block.area),
    STAV: 'UCINNY',
    ...dated,
    KULTURA: use[0]!,
    KULTURAID: use[1]!,
    KULTURANAZEV: use[2]!,
    KULTURAOD: since,
    UZIVATEL: { IDUZIVATELE: farm.id, OBCHODNIJMENO: farm.name, OBCHODNIJMENO_na: latinise(farm.name), IC: farm.ic },
    district: { KUKOD: code, KUNAZEV: name, KUNAZEV_na: latinise(name) },
    PREKRYVKATUZE: block.districts.map(([KUKOD, KUNAZEV, hectares]) => ({
      ...dated,
      KUKOD,
      KUNAZEV,
      VYMPREKRYV: String(hectares),
    })),
    ZAKLADNI: [
      { ...basic('EKO', 0), HODNOTANUM: null },
      basic('OBVOD', block.perimeter),
      basic('MINVZDALVODA', block.water),
      basic('SKLONITOST', block.slope),
      basic('NADMVYSKA', block.height),
    ],
    BPEJ: [{ ...whole, BPEJKOD: block.soil }],
    VYNOSHLADINA: [{ ...whole, VYNOSHLADINAKOD: block.soil < '73' ? '2' : '1' }],
    OPVZ: protectedWater(block).map(([KATEGORIEOPVZ, share]) => ({
      ...dated,
      KATEGORIEOPVZ,
      VYMPREKRYV: (block.area * share).toFixed(2),
    })),
    UDAJENS: [{ ...dated, KOD: 'ZOD', HODNOTA: '1' }],
    OPATRENINS: ['M2', 'N1', 'N2'].map(HODNOTA => ({ ...dated, HODNOTA })),
    UDAJEEROZE: [{ ...dated, KOD: 'OPATRENIEROZE', HODNOTA: block.slope > 5.5 ? '2' : '3' }],
    OPATRENIEROZE: [],
    AEKOUDAJE: [],
    GEOMETRIE: block.outline,
  }
}

/** Some blocks were measured anew in spring 2023 and have grown by a strip of their neighbours' grass. */
const measured = '2023-05-01'
function versionsOf(record: LandArea, block: VillageBlock): { record: LandArea; versions?: LandArea[] } {
  if (Number(block.id) % 5 || block.area < 3) return { record }
  const now = { ...record, PLATNOSTOD: measured }
  const { GEOMETRIE, ...about } = record
  const before = { ...about, PLATNOSTDO: '2023-04-30', VYMERA: (block.area * 0.97).toFixed(2) }
  return { record: now, versions: [before, { ...about, PLATNOSTOD: measured }] }
}

function parcelsOf({ outline }: VillageBlock): ParcelOverlap[] {
  const land = outlineIn({ GEOMETRIE: outline })
  const parcels = land ? sampleLand().under(land) : []
  return parcels.map(({ area, stem, part, hectares }) => ({
    KUKOD: area,
    PARCISLO: stem,
    PARPODLOMENI: part ?? null,
    VYMPREKRYV: String(hectares),
  }))
}

function shown(block: VillageBlock): PortalBlock {
  const record = recordOf(block, village().farms[block.farm]!)
  return { ...versionsOf(record, block), name: block.name, crops: cropsOf(block), parcels: parcelsOf(block) }
}

/** The land that is shown to whoever signs in with a subject that the village does not know. */
const anybodys = 2
/** This one's outline has never been finished in the registry; there always is one such. */
const spoilt = 'POLYGON ((-668000.00 -1129000.00))'

function farmOf({ subjectId }: PortalAccount): number {
  const found = village().farms.findIndex(farm => farm.subject === subjectId)
  return found < 0 ? anybodys : found
}

/** Milliseconds that the portal thinks about a block, so that the progress of an update can be seen. */
const usual = 60
const slowly = 50

/**
 * Answers from the sample village. Any account is accepted but for these: the user "neznamy" and the key "neplatny" are
 * refused, and so is a subject that is no number; "pomaly" gets slow answers, "porucha" finds the portal broken, and for
 * "vypadek" it breaks amid an update, and amid the first sending of a report.
 */
export const samplePortal = (pause = usual): Portal => ({
  async check({ username, key, subjectId }) {
    if (username === 'pomaly') await wait(pause * slowly)
    if (username === 'porucha') throw portalFailure('general')
    if (!username || username === 'neznamy') throw portalFailure('username')
    if (!key) throw portalFailure('missingWsKey')
    if (key === 'neplatny') throw portalFailure('password')
    if (!/^\d{4,}$/.test(subjectId)) throw portalFailure('subjectId')
  },
  async blockIds(account) {
    await this.check(account)
    const farm = farmOf(account)
    return village()
      .blocks.filter(block => block.farm === farm)
      .map(block => block.id)
  },
  async block(account, id) {
    if (pause) await wait(account.username === 'pomaly' ? pause * slowly : pause)
    const farm = farmOf(account)
    const own = village().blocks.filter(block => block.farm === farm)
    if (account.username === 'vypadek' && id === own[2]?.id) throw portalFailure('general')
    const found = own.find(block => block.id === id)
    if (!found) throw new Error(`The village has no block ${id}`)
    const block = shown(found)
    if (farm === anybodys && found === own.at(-1)) block.record.GEOMETRIE = spoilt
    return block
  },
  async soilTests(account) {
    const farm = farmOf(account)
    return soilTestsOf(village().blocks.filter(block => block.farm === farm))
  },
  async hasHarmfulOrganisms(cadastralCode) {
    return cadastralCode === '643211'
  },
  async report(account, report) {
    await this.check(account)
    const farm = farmOf(account)
    const land = village().blocks.filter(block => block.farm === farm)
    return takeReport(account, report, new Set(land.map(block => block.id)))
  },
  async search(text) {
    const typed = latinise(text).trim().toLowerCase()
    if (!typed) return []
    return village().farms.flatMap((farm, i) => {
      const land = village().blocks.filter(block => block.farm === i)
      const districts = [...new Set(land.flatMap(block => block.districts.map(([, name]) => name)))].join(', ')
      const known = [farm.name, farm.ic, districts].some(word => latinise(word).toLowerCase().includes(typed))
      return known ? [{ IDUZIVATELE: farm.id, OBCHODNIJMENO: farm.name, IC: farm.ic, districts }] : []
    })
  },
  async blocksOf(registryUser) {
    const farm = village().farms.findIndex(({ id }) => id === registryUser)
    const land = village().blocks.filter(block => block.farm === farm)
    const blocks = land
      .map(shown)
      .map(({ record, versions, name }) => ({ record, ...(versions && { versions }), ...(name && { name }) }))
    return { blocks }
  },
})
