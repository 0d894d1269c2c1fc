import type { Polygon } from 'geojson'
import * as fc from 'fast-check'
import { addDays, type Day, dayOf, endOfDay, startOfDay } from '../../core/data/dates.ts'
import { orProj4 } from '../../core/data/geometry/index.ts'
import { freeLand } from '../../fields/data/countedTwice.ts'
import { cropQuestions, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields, FieldsApi } from '../../fields/data/fields.ts'
import { storedHectares } from '../../fields/data/outlineCheck.ts'
import { boxed, sharedHectares } from '../../fields/data/sharedLand.ts'
import type { LandArea } from '../../fields/data/schemas/fields.ts'
import { alive, currentLand, overlapping } from '../../fields/data/validity.ts'
import { asUser } from '../../platform/server.ts'
import { type Life, step } from '../../platform/testing.ts'
import type { LeftOut, LostField } from '../data/portal/leftOut.ts'
import { isWithin, tomorrow } from './landBlocks/landUnder.ts'
import type { Portal, PortalBlock } from './portal/portal.ts'
import { samplePortal } from './portal/samplePortal.ts'
import { updateLand } from './portal/update.ts'

export const square = '660-1120'
/** A soil block as the registry has it: land between two meridians, and what it measured there since when. */
interface Block {
  id: number
  code: string
  west: number
  east: number
  /** It was measured anew, and drawn without the strip along its border in the east. */
  lacksStrip?: boolean
  /** Which of the farm's firms has it in the registry. */
  firm: string
  measured: { since: Day; hectares: number }[]
}
let lastId = 0
const block = (code: string, west: number, east: number, since: Day, firm = '55'): Block => {
  const hectares = storedHectares(outlineOf({ west, east }))
  return { id: ++lastId, code, west, east, firm, measured: [{ since, hectares }] }
}
/** Degrees that differ only by how computers add. */
const ROUNDING = 1e-9
const STRIP_SHARE = 0.02
function outlineOf({ west, east, lacksStrip }: Pick<Block, 'west' | 'east' | 'lacksStrip'>): Polygon {
  const side = lacksStrip ? east - (east - west) * STRIP_SHARE : east
  const corners = [west, side, side, west, west].map((x, i) => [x, i === 2 || i === 3 ? 49.003 : 49])
  return { type: 'Polygon', coordinates: [corners] }
}

/** The fields of the first one are edited as a list. */
export const code = '1201'
let registry: readonly Block[] = []

/** What is declared between two meridians, whatever blocks are there. */
const SOWN = [
  { crop: '105', west: 15.05, east: 15.055 },
  { crop: '260', west: 15.055, east: Infinity },
]
const DECLARED = { from: new Date(2025, 9, 1), to: new Date(2026, 7, 15) }

function answerOf(asked: Block): PortalBlock {
  const versions = asked.measured.map(({ since, hectares }, i): LandArea => {
    const next = asked.measured[i + 1]?.since
    return {
      IDDPB: String(asked.id),
      ZKOD: asked.code,
      CTVEREC: square,
      KULTURA: 'R',
      VYMERA: hectares.toFixed(2),
      PLATNOSTOD: since,
      PLATNOSTDO: next ? dayOf(addDays(startOfDay(next), -1)) : null,
      UZIVATEL: { IDUZIVATELE: asked.firm, IC: `123456${asked.firm}` },
    }
  })
  const corners = outlineOf(asked).coordinates[0]!.map(([x = 0, y = 0]) => orProj4.wgs84ToNational(x, y).join(' '))
  const [sown, ...others] = SOWN.filter(
    ({ west, east }) => asked.east > west + ROUNDING && asked.west < east - ROUNDING,
  )
  // of a block on which several crops are declared nobody knows where each grows
  const crops = sown && !others.length ? [{ id: sown.crop, crop: sown.crop, ...DECLARED }] : []
  return {
    record: { ...versions.at(-1)!, GEOMETRIE: `POLYGON ((${corners.join()}))` },
    versions,
    name: asked.code,
    crops,
  }
}

/** On its blocks, also on those that it has no more. */
const hectares = () =>
  Fields.find({ $and: [currentLand(tomorrow()), { 'land_area.IDDPB': { $ne: null } }] })
    .fetch()
    .reduce((sum, { size = 0 }) => sum + size, 0)
/** Each firm has an account of its own, which the farmer loads in whatever order. One block may not arrive. */
async function update(life: Life, blocks: readonly Block[], choices = {}, failing?: Block): Promise<LeftOut> {
  registry = blocks
  const told: LeftOut[] = []
  for (const subjectId of new Set(blocks.map(({ firm }) => firm))) {
    const portal: Portal = {
      ...samplePortal(0),
      blockIds: () => Promise.resolve(blocks.flatMap(({ id, firm }) => (firm === subjectId ? String(id) : []))),
      block(_, asked) {
        const found = blocks.find(({ id }) => String(id) === asked)!
        return found === failing ? Promise.reject(new Error('socket hang up')) : Promise.resolve(answerOf(found))
      },
    }
    const account = { username: '', key: '', subjectId }
    told.push(await asUser(life.farmer.userId, () => updateLand(portal, account, choices)))
  }
  return told.at(-1)!
}
/** Hectares of what grew last year, grows now and is sown for the next one. */
async function grown(life: Life): Promise<Map<string, number>> {
  const sums = new Map<string, number>()
  for (const season of [-1, 0, 1].map(next => new Date().getFullYear() + next))
    for (const { crop_name, land_area_ha } of (await life.call(cropQuestions.coverages, { season })).crops) {
      const crop = `${crop_name} ${season}`
      sums.set(crop, (sums.get(crop) ?? 0) + land_area_ha)
    }
  return sums
}
/** Hectares that land may gain or lose as it is measured anew. */
const byMeasuring = (hectares: number) => 0.05 + hectares * STRIP_SHARE
/**
 * Hectares on which nothing is known to grow until the registry tells by itself what is declared there, also on a field that the
 * farmer has drawn. On the block whose fields are edited as a list nothing is.
 */
const unsown = () =>
  Fields.find({ $and: [currentLand(tomorrow()), { 'land_area.ZKOD': { $nin: [null, code] } }] })
    .fetch()
    .reduce((sum, { _id, size = 0 }) => {
      const there = { ...alive, land_area_id: _id, ...overlapping(DECLARED.from, DECLARED.to) }
      const sown = FieldCrops.find(there).map(({ covered_area = size }) => covered_area)
      return sum + Math.max(0, size - Math.max(0, ...sown))
    }, 0)
/** Hectares of fields that the farmer has ended: the registry may have given some of their land to blocks beside them by now. */
const ended = () =>
  Fields.find({ ...alive, joined_into: null, valid_to: { $lte: tomorrow() } })
    .fetch()
    .filter(({ _id }) => !Fields.find({ previous_field_id: _id }).count())
    .reduce((sum, { size = 0 }) => sum + size, 0)
async function keepCrops(life: Life, change: () => Promise<void>): Promise<void> {
  const [grew, had] = [await grown(life), asUser(life.farmer.userId, hectares)]
  const [bare, left] = asUser(life.farmer.userId, () => [unsown(), ended()] as const)
  // one crop may have all of the strip along a block
  const largest = Math.max(...registry.map(({ measured }) => measured.at(-1)!.hectares))
  await change()
  const grows = await grown(life)
  // land that he had left out may come back with what is declared there
  const more = Math.max(0, asUser(life.farmer.userId, hectares) - had)
  for (const [crop, before] of grew) {
    const after = grows.get(crop) ?? 0
    const measured = byMeasuring(Math.max(before, largest))
    if (after < before - left - measured || after > before + more + bare + measured)
      throw new Error(`${before} ha of ${crop} became ${after} ha`)
  }
}
/** Who follows the registry is on the block that he names. Of a narrow field a metre along the border is much. */
function mustBeOnBlocks(): void {
  for (const { name, polygon, land_area } of Fields.find({
    $and: [currentLand(tomorrow()), { can_update: true }],
  }).fetch()) {
    const block = registry.find(({ id }) => String(id) === land_area?.IDDPB)
    if (!block || !polygon || isWithin(polygon, outlineOf(block))) continue
    if (freeLand(polygon, [{ polygon: outlineOf(block) }])) throw new Error(`${name} isn't on ${block.code}`)
  }
}
/** What still has some of its land on its own block, or lies nobody knows where in it, would leave that to nobody. */
function mayEnd({ mend, field = '' }: LostField): boolean {
  const own = Fields.findOne(field)?.land_area?.IDDPB
  return mend === 'end' || (['choose', 'divide'].includes(mend) && !registry.some(({ id }) => String(id) === own))
}
/** The farmer ends fields on lost blocks, on the last day on which he had their land. */
async function endAsTold(life: Life, lost: readonly LostField[]): Promise<void> {
  for (const { field: _id = '', until = new Date() } of lost.filter(mayEnd)) {
    const { valid_from } = Fields.findOne(_id)!
    // one that follows a field of today begins tomorrow, and can't end before
    const valid_to = new Date(Math.max(+endOfDay(until), +endOfDay(valid_from)))
    await life.call(FieldsApi.updateFieldValidity, { _id, valid_from, valid_to })
  }
}
function hectaresInFields(block: Block): number {
  const land = boxed(outlineOf(block))
  const there = Fields.find({ $and: [currentLand(tomorrow())], polygon: { $ne: null } }).fetch()
  return there.reduce((sum, { polygon }) => sum + sharedHectares(boxed(polygon!), land), 0)
}
/** Of land that the farm has anew nothing is left out, but for what the farmer had cut off its fields `before`. */
function mustBeInFields(block: Block, before: number): void {
  const [covered, { hectares }] = [hectaresInFields(block), block.measured.at(-1)!]
  if (covered < Math.min(before || hectares, hectares) * 0.9)
    throw new Error(`Of ${hectares} ha of ${block.code}, ${covered} ha are in fields`)
}
/** A field that was ended after its block had been divided goes on with the next update, whatever that tells. */
async function goesOnAnyway(life: Life): Promise<boolean> {
  const known = Fields.find().count()
  await update(life, registry)
  return Fields.find().count() > known
}
/** What the registry changes is the same land: nothing of it gets lost. */
async function follow(life: Life, blocks: readonly Block[], failing?: number): Promise<void> {
  const had = asUser(life.farmer.userId, hectares)
  const changed = blocks.filter(each => !registry.includes(each))
  await keepCrops(life, async () => {
    // who is told that a block hasn't come asks for his land once more
    if (failing !== undefined) await update(life, blocks, {}, life.pick(changed, failing))
    await update(life, blocks)
  })
  asUser(life.farmer.userId, mustBeOnBlocks)
  const has = asUser(life.farmer.userId, hectares)
  if (has < had - byMeasuring(had)) throw new Error(`${had} ha became ${has} ha`)
}

/** The block whose fields are edited as a list: its id in the registry, and its hectares. */
export const listed = () => {
  const { id, measured } = registry.find(each => each.code === code)!
  return { id: String(id), size: measured.at(-1)!.hectares }
}
/** The farm has the list's block, and makes fields on it by itself. */
export const beginWithBlock = (life: Life): Promise<unknown> =>
  update(life, [block(code, 15.04, 15.048, '2015-05-01')], { avoidSyncFields: true })
export const takeOtherBlocks = (life: Life): Promise<unknown> =>
  update(life, [...registry, ...[15.05, 15.055].map((west, i) => block(`130${i}`, west, west + 0.005, '2023-05-01'))])

/** Beside it in the east. */
const neighbourOf = ({ east }: Block): Block | undefined =>
  registry.find(({ west }) => Math.abs(west - east) < ROUNDING)

const chosen = fc.nat(50)
const failing = fc.option(chosen, { nil: undefined })
const sameSums = ['fields: past harvests', 'crops: costs', 'stores: stocks']
/** A field follows its block, also in how books call that from now on; one that is divided has a part with a name of its own. */
const sameLand = ['reports: what each field was given', ...sameSums]

/** What becomes of blocks without the farmer's doing. */
const changes = {
  'the registry numbers its blocks anew': step({
    given: fc.constant(0),
    keeps: 'everything',
    async take(life) {
      if (await goesOnAnyway(life)) return undefined
      await follow(
        life,
        registry.map(each => ({ ...each, id: ++lastId })),
      )
      return 'all'
    },
  }),
  'the registry measures a block anew': step({
    given: fc.record({ chosen, keepsCode: fc.boolean() }),
    keeps: sameLand,
    async take(life, { chosen, keepsCode }) {
      const one = life.pick(registry, chosen)
      if (!one || (await goesOnAnyway(life))) return undefined
      // the border is drawn elsewhere, and back again the next time; beyond it is the neighbour's land
      const drawn = { ...one, lacksStrip: !one.lacksStrip }
      const measured = { since: dayOf(life.day(0)), hectares: storedHectares(outlineOf(drawn)) }
      const id = ++lastId
      const called = keepsCode || one.code === code ? one.code : `${one.code}/${id}`
      const anew = { ...drawn, id, code: called, measured: [...one.measured, measured] }
      await follow(
        life,
        registry.map(each => (each === one ? anew : each)),
      )
      return `${one.code} as ${called}`
    },
  }),
  'the registry splits a block': step({
    given: fc.record({ chosen, keepsCode: fc.boolean(), share: fc.integer({ min: 2, max: 8 }), failing }),
    keeps: sameSums,
    async take(life, { chosen, keepsCode, share, failing }) {
      const one = life.pick(
        registry.filter(each => each.code !== code),
        chosen,
      )!
      const [middle, today] = [one.west + ((one.east - one.west) * share) / 10, dayOf(life.day(0))]
      const first = block(keepsCode ? one.code : `${one.code}/1`, one.west, middle, today, one.firm)
      if (keepsCode) first.measured.unshift(...one.measured)
      // no other block of the square has this code, however often one is split
      const second = block(`${one.code}/${first.id + 1}`, middle, one.east, today, one.firm)
      await follow(
        life,
        registry.flatMap(each => (each === one ? [first, second] : each)),
        failing,
      )
      return `${one.code} into ${first.code} and ${second.code}`
    },
  }),
  'the registry moves a border': step({
    given: fc.record({ chosen, share: fc.integer({ min: 2, max: 8 }), keepsCode: fc.boolean(), failing }),
    keeps: sameSums,
    async take(life, { chosen, share, keepsCode, failing }) {
      const one = life.pick(registry.filter(neighbourOf), chosen)
      const other = one && neighbourOf(one)
      if (!one || !other) return undefined
      const border = one.west + ((one.east - one.west) * share) / 10
      const anew = (each: Block, sides: object): Block => {
        const moved = { ...each, ...sides, lacksStrip: false }
        const measured = { since: dayOf(life.day(0)), hectares: storedHectares(outlineOf(moved)) }
        return { ...moved, measured: [...each.measured, measured] }
      }
      const called = keepsCode || other.code === code ? {} : { id: ++lastId, code: `${other.code}/${lastId}` }
      const [less, more] = [anew(one, { east: border }), anew(other, { west: border, ...called })]
      await follow(
        life,
        registry.map(each => (each === one ? less : each === other ? more : each)),
        failing,
      )
      return `${other.code} gets land of ${one.code}`
    },
  }),
  'a block passes to another firm of the farm': step({
    given: fc.record({ chosen, isLoadedFirst: fc.boolean() }),
    keeps: sameSums,
    async take(life, { chosen, isLoadedFirst }) {
      const one = life.pick(
        registry.filter(({ code: other, firm }) => other !== code && firm === '55'),
        chosen,
      )
      if (!one) return undefined
      const { hectares } = one.measured.at(-1)!
      const measured = [...one.measured, { since: dayOf(life.day(0)), hectares }]
      const others = registry.filter(each => each !== one)
      const passed = { ...one, firm: '66', measured }
      await follow(life, isLoadedFirst ? [passed, ...others] : [...others, passed])
      return one.code
    },
  }),
  'the registry joins leased land to a block': step({
    given: fc.boolean(),
    async take(life, keepsCode) {
      const one = registry.find(each => each.code !== code && !neighbourOf(each))!
      const east = one.east + 0.002
      const anew = block(keepsCode ? one.code : `${one.code}*`, one.west, east, dayOf(life.day(0)), one.firm)
      const had = asUser(life.farmer.userId, hectares)
      await update(
        life,
        registry.map(each => (each === one ? anew : each)),
      )
      asUser(life.farmer.userId, mustBeOnBlocks)
      const more = asUser(life.farmer.userId, hectares) - had
      const leased = storedHectares(outlineOf({ west: one.east, east }))
      if (more < leased * 0.9) throw new Error(`Of ${leased} ha that are new on ${one.code}, ${more} ha are in fields`)
      return one.code
    },
  }),
  'end the fields whose blocks are gone': step({
    given: fc.constant(0),
    async take(life) {
      const { lost = [] } = await update(life, registry)
      const until = lost.filter(each => each.until && mayEnd(each))
      await keepCrops(life, async () => {
        await endAsTold(life, until)
        await update(life, registry)
      })
      return until.map(({ name }) => name).join(', ')
    },
  }),
  'a block is off the list for some time': step({
    given: fc.record({
      chosen,
      keepsCode: fc.boolean(),
      over: fc.constantFrom(undefined, 'ended', 'archived'),
      days: fc.integer({ min: 1, max: 60 }),
      isBackdated: fc.boolean(),
    }),
    async take(life, { chosen, keepsCode, over, days, isBackdated }) {
      // an account without land doesn't tell whose it was
      const hasOthers = (each: Block) => registry.some(other => other !== each && other.firm === each.firm)
      const one = life.pick(
        registry.filter(each => each.code !== code && hasOthers(each)),
        chosen,
      )
      if (!one) return undefined
      const others = registry.filter(each => each !== one)
      const before = asUser(life.farmer.userId, () => hectaresInFields(one))
      const { lost = [] } = await update(life, others)
      if (over === 'ended') await endAsTold(life, lost)
      if (over === 'archived')
        for (const { field: _id } of lost.filter(mayEnd)) await life.call(FieldsApi.archiveField, { _id })
      life.sleep(days)
      const id = ++lastId
      const began = dayOf(life.day(isBackdated ? -days : 0))
      const since = { since: began, hectares: one.measured.at(-1)!.hectares }
      const again = { ...one, id, code: keepsCode ? one.code : `${one.code}/${id}`, measured: [...one.measured, since] }
      await update(life, [...others, again])
      asUser(life.farmer.userId, () => mustBeInFields(again, before))
      return `${one.code}, as ${again.code} after ${days} days since ${began}${over ? `, its fields ${over}` : ''}`
    },
  }),
  'the registry joins blocks': step({
    given: chosen,
    keeps: sameLand,
    async take(life, chosen) {
      const ofSameFirm = (each: Block) => neighbourOf(each)?.firm === each.firm
      const one = life.pick(registry.filter(ofSameFirm), chosen)
      const other = one && neighbourOf(one)
      if (!one || !other || (await goesOnAnyway(life))) return undefined
      const whole = block(`${one.code}+`, one.west, other.east, dayOf(life.day(0)), one.firm)
      await follow(
        life,
        registry.flatMap(each => (each === one ? whole : each === other ? [] : each)),
      )
      return `${one.code} and ${other.code}`
    },
  }),
}

/** The same changes leave past seasons as they were, in books too: these tell the blocks of their time. */
const pastOf = Object.entries(changes).flatMap(([name, taken]) =>
  Array.isArray(taken.keeps) ? [[`${name} of past seasons`, { ...taken, keeps: 'past' as const }] as const] : [],
)
export const registrySteps = { ...changes, ...Object.fromEntries(pastOf) }
