/*
 * Answers the searches behind choosing an input: fertilizers, crops, plant protection products and
 * other store cards. The three searches in registers first collect what the farm has on its cards,
 * then build a query that leaves out what isn't offered, and hand the names found to pageOf. That
 * sorts them, cuts out one page and only then reads the fuller rows of that page. Other cards are
 * searched in the stores directly, and a last answer gives the dose unit of a single product.
 */
import { distanceOfHit, inCzech } from '../../core/data/czech.ts'
import { protectionDoseUnit } from '../../core/data/productUnit.ts'
import { asList } from '../../core/data/registry.ts'
import { called, waysToSay } from '../../core/data/saidNames.ts'
import { Units } from '../../core/data/units.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { offered, plain } from '../../eagri/data/codeLists/entries.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { type Decision, EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { FieldCrops } from '../../fields/data/cropRecords.ts'
import { currentCaller, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { type StoreItem, StoreItems } from '../../stores/data/storeItems.ts'
import { type Found, InputSearchApi } from '../data/inputSearch.ts'

interface Page {
  limit: number
  skip: number
  /** What somebody looks for by name. */
  typed?: string | undefined
}

/** What the farm has cards of, by the entries' ids. */
function inStores(field: 'fertilizer_id' | 'crop_id' | 'plants_protection_id'): ReadonlySet<string> {
  const cards = StoreItems.find(ownedWhere({ archived: null, [field]: { $exists: true } }), { fields: { [field]: 1 } })
  // Several cards of one entry come down to one id, and a card whose field is null adds none.
  return new Set(cards.frozen().flatMap((card: Partial<StoreItem>) => card[field] ?? []))
}

/** Entries are sorted by their names alone: whole ones are large, and only a page of them is shown. */
function pageOf<Named extends { _id: string }, Row extends { _id: string }>(
  named: readonly Named[],
  nameOf: (entry: Named) => string | undefined,
  stored: ReadonlySet<string>,
  { limit, skip, typed = '' }: Page,
  read: (ids: string[]) => readonly Row[],
): Found<Row> {
  // 0 for what is on a card and 1 for the rest, so that cards come first in an ascending sort.
  const first = ({ _id }: Named) => Number(!stored.has(_id))
  const ways = waysToSay(typed)
  // The best of all ways to say what was typed counts, so a synonym that hits early in the name is
  // as good as the word itself.
  const distanceOf = (name: string | undefined) => Math.min(...ways.map(way => distanceOfHit(name, way)))
  // Distance comes before cards: whoever types "lav" gets LAV 27 first even if a farther hit is in
  // the store. Cards decide between equal distances, then the Czech alphabet. Two infinite
  // distances differ by NaN, which is falsy, so they count as equal too. Distances are worked out
  // once for each entry, not in each comparison.
  const sorted = named
    .map(entry => ({ entry, name: nameOf(entry), distance: distanceOf(nameOf(entry)) }))
    .sort(
      (one, other) =>
        one.distance - other.distance || first(one.entry) - first(other.entry) || inCzech(one.name, other.name),
    )
  // With skip 10 and limit 10 these are the 11th to the 20th entry.
  const ids = sorted.slice(skip, skip + limit).map(({ entry }) => entry._id)
  // The database returns rows in an order of its own; the map lets them follow the sorted ids
  // again.
  const rows = new Map(read(ids).map(row => [row._id, row]))
  // An id whose row wasn't read is left out, while allCount counts all that was found, not the
  // page.
  return { results: ids.flatMap(id => rows.get(id) ?? []), allCount: named.length }
}

/**
 * A function, so that "now" is the moment of the search and not of the server's start. In MongoDB
 * null also matches records that have no valid_to at all.
 */
const stillGrowing = (): Selector[] => [{ valid_to: null }, { valid_to: { $gte: new Date() } }]

/** Somebody who goes on typing doesn't wait for what he typed before. */
const begin = () => currentCaller().unblock()

/**
 * With only set and no cards the list is empty and nothing is found. Without it the empty selector
 * adds no condition.
 */
const among = (stored: ReadonlySet<string>, only: boolean | undefined): Selector =>
  only ? { _id: { $in: [...stored] } } : {}

answer(InputSearchApi.fertilizers, ({ search, onlyStores, ...page }) => {
  begin()
  const stored = inStores('fertilizer_id')
  // Names, and two more fields, are searched, but pageOf measures the distance in NAZ alone, so
  // hits elsewhere fall behind.
  const named = called(search, 'NAZ_na', 'VYR_na', 'ZAD_na')
  const query = { $and: [offered(), named, among(stored, onlyStores), { VYHLASKA: { $ne: '277' } }] }
  const contents = { CH_N: 1, CH_P: 1, CH_K: 1, CH_CA: 1, CH_MG: 1, CH_S: 1, CH_C: 1 } as const
  const measured = { dry_substance: 1, organic_substance: 1, TYP_MJ: 1, KOEFPREP: 1, NS: 1 } as const
  const fields = { NAZ: 1, VYR: 1, ZAD: 1, ...contents, ...measured, user_id: 1, is_sample: 1 } as const
  // The first query reads just names of everything that fits, the second all the listed fields for
  // the ids of one page.
  return pageOf(
    EagriFertilizersNitro.find(query, { fields: { NAZ: 1 } }).frozen(),
    entry => entry.NAZ,
    stored,
    { ...page, typed: search },
    ids => EagriFertilizersNitro.find({ _id: { $in: ids } }, { fields }).fetch(),
  )
})

answer(InputSearchApi.crops, ({ search, onlyStores, ...page }) => {
  begin()
  const stored = inStores('crop_id')
  // nobody looks for what he is about to sow among all that can be sown
  const planned = FieldCrops.distinct('crop_id', ownedWhere({ archived: null, $or: stillGrowing() })) as string[]
  const fields = { 'lpi:NAZEV': 1 } as const
  // Only cards count for onlyStores. Crops that are growing or planned come to the front below,
  // but don't pass this filter without a card.
  const query = { $and: [offered(), called(search, 'lpi:NAZEV_na'), among(stored, onlyStores)] }
  return pageOf(
    // "no crop" is an entry of the register too
    EagriCrops.find(query, { fields })
      .frozen()
      .filter(crop => crop._id !== '0'),
    crop => crop['lpi:NAZEV'],
    new Set([...stored, ...planned]),
    { ...page, typed: search },
    ids => EagriCrops.find({ _id: { $in: ids } }, { fields }).fetch(),
  )
})

answer(InputSearchApi.other, ({ search = '', limit, skip }) => {
  begin()
  // Asks for all cards without a limit and cuts the page out afterwards, as allCount needs the
  // whole number.
  const cards = StoreItems.findOtherBySearch(search, currentCaller().userId, Infinity, 0)
  return { results: cards.slice(skip, skip + limit).map(({ _id, name }) => ({ _id, name })), allCount: cards.length }
})

/**
 * Accents and capitals don't matter on either side, and a missing text contains nothing. An empty
 * part is in every text, so callers check for it first.
 */
const has = (text: string | null | undefined, part: string) =>
  !!text && plain(text).toLowerCase().includes(plain(part).toLowerCase())

const { RESTRICTED_2LVL, RESTRICTED_2LVL_GROUND, RESTRICTED_2LVL_SURFACE, NO_RESTRICTIONS } = Units.PP.WATERS_2LVL_TYPES
/**
 * A choice that isn't listed here, or none, gives no test and so no filter. A decision can pass
 * for ground and surface water at once. A text that waterTexts left empty still counts as a
 * restriction, though of neither kind.
 */
const inWaterZones: Readonly<Record<string, (texts: readonly string[]) => boolean>> = {
  [NO_RESTRICTIONS]: texts => !texts.length,
  [RESTRICTED_2LVL]: texts => texts.length > 0,
  [RESTRICTED_2LVL_GROUND]: texts => texts.some(text => text.includes('podzemních')),
  [RESTRICTED_2LVL_SURFACE]: texts => texts.some(text => text.includes('povrchových')),
}
/** What the decision says of second-degree protection zones of water sources. */
const waterTexts = ({ UDAJE }: Decision) =>
  asList(UDAJE)
    .filter(({ ZKR, VYZNAM }) => ZKR?.startsWith('OP') || VYZNAM?.includes('ochranném pásmu II'))
    .map(({ VYZNAM }) => VYZNAM ?? '')

/** The register has no plain form of the holders' names, as it has of the products'. */
export function heldBy(part: string): Selector {
  // Names are compared here in memory, and the query then gets the exact spellings that matched.
  const holders = EagriPlantsProtections.distinct('ROZHODNUTI.DRZ_ROZH', offered()) as string[]
  return { 'ROZHODNUTI.DRZ_ROZH': { $in: holders.filter(holder => has(holder, part)) } }
}

/** Whole products are large. */
const toldOfProducts = {
  OJP: 1,
  is_sample: 1,
  'ROZHODNUTI.DRZ_ROZH': 1,
  'ROZHODNUTI.POUZITI.DAVKA': 1,
  'ROZHODNUTI.UL.MJ': 1,
} as const

answer(InputSearchApi.plantsProtections, ({ search = {}, ...page }) => {
  begin()
  const { name, active_component: substance, crop_id: crop, pp_function: does, eco, waters_2lvl, onlyStores } = search
  const stored = inStores('plants_protection_id')
  // A blank name must not reach heldBy: an empty part would match each holder and drop products
  // that have none.
  const byName = name?.trim() ? { $or: [called(name, 'OJP_na'), heldBy(name.trim())] } : {}
  const waters = inWaterZones[waters_2lvl ?? '']
  // One decision has to meet all the conditions: a product with the substance in one decision and
  // the crop in another isn't found. Conditions that weren't given pass.
  const fits = (decision: Decision) =>
    (!substance || asList(decision.UL).some(({ NAZEV }) => has(NAZEV, substance))) &&
    (!crop || asList(decision.POUZITI).some(({ PLODINA }) => has(PLODINA, crop))) &&
    (!does || decision.B_FCE?.toLowerCase().includes(does.toLowerCase())) &&
    (!eco || !!decision.EKO === (eco === 'eco')) &&
    (!waters || waters(waterTexts(decision)))
  const filtered = !!(substance || crop || does || eco || waters)
  // Decisions make products large, so they are read only if a filter looks into them. The check of
  // filtered below has to go with this, as without it fits would be asked about decisions that
  // were never read.
  const fields = { OJP: 1, ...(filtered && ({ ROZHODNUTI: 1 } as const)) } as const
  const found = EagriPlantsProtections.find({ $and: [offered(), byName, among(stored, onlyStores)] }, { fields })
  // Products found by their holder alone are sorted by OJP as well, so they usually follow those
  // whose name was typed.
  return pageOf(
    found.frozen().filter(({ ROZHODNUTI }) => !filtered || asList(ROZHODNUTI).some(fits)),
    product => product.OJP,
    stored,
    { ...page, typed: name },
    ids =>
      EagriPlantsProtections.find({ _id: { $in: ids } }, { fields: toldOfProducts }).map(
        ({ _id, OJP, ROZHODNUTI, is_sample }) => ({
          _id,
          ...(OJP && { OJP }),
          ...(is_sample && { is_sample }),
          ROZHODNUTI: asList(ROZHODNUTI).map(({ DRZ_ROZH }) => ({ ...(DRZ_ROZH && { DRZ_ROZH }) })),
          dose_unit: protectionDoseUnit({ OJP, ROZHODNUTI }),
        }),
      ),
  )
})

answer(InputSearchApi.doseUnit, id => {
  // Reads the same fields as a page of the search, so both work out the unit from the same data.
  // If no product is found, that empty result is returned.
  const product = EagriPlantsProtections.findOne(offered([id]), { fields: toldOfProducts })
  return product && protectionDoseUnit(product)
})
