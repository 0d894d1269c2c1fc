import type { Activity } from '../../../activities/data/activityRecords.ts'
import { cropsDuring, takesCrop } from '../../../activities/data/harvestedCrop.ts'
import { treatedArea } from '../../../activities/data/treatedArea.ts'
import { ofHectares, sumOfShares } from '../../../crops/data/sharedField.ts'
import { shareOfField, standBeside } from '../../../crops/data/enteredCrops.ts'
import { type FieldCrop, FieldCrops } from '../../../fields/data/cropRecords.ts'
import { Fields, withoutOutline } from '../../../fields/data/fieldRecords.ts'
import { owned, same } from '../../../platform/data.ts'
import { type ItemMove, ItemMoves } from '../../data/itemMoves.ts'
import { inEconomics, marksOf, type Standing, standingOf } from '../../data/standing.ts'
import { isBeforeCount, type StoreItem, StoreItems } from '../../data/storeItems.ts'
import { mergedCard } from '../cards.ts'
import { amountOn, amountOnDeleted, cardOf } from './cardOfPart.ts'
import { cardOfCount } from './counted.ts'
import { type Inherited, inherited } from './inheritedMoves.ts'
import { countsInStores, newLinks, type MovedProduct, partsOf } from './movedProducts.ts'

/** A part of a work that is being saved, and what of it is new. */
interface SavedPart {
  name: string
  part: MovedProduct
  work: Activity
  before: Activity | undefined
  /** Whether the work counts in stores now. */
  counts: boolean
  /** Hectares that doses are meant for. */
  area: number
  /** What grew there. */
  crops: () => ItemMove['crop_areas']
  /** Its amount, its card or the land of the work is another one than before. */
  isMeasured: boolean
  /** The work begins at another moment than before. */
  isMoved: boolean
  /** It was on the same card before. */
  hadCard: boolean
}

/**
 * Brings the moves of an activity in step with it. A move is touched only when something about its part has changed:
 * the storekeeper may have corrected it, and the dose that then stands in the activity is a rounded one.
 */
export function bookWork(work: Activity, before?: Activity): ReturnType<typeof newLinks> {
  const moves = new Map(
    ItemMoves.find({ activity_id: work._id }, { sort: { created: 1 } }).map(move => [move.activity_part ?? '', move]),
  )
  const counts = countsInStores(work)
  if (!counts && !moves.size) return newLinks(work, () => undefined)
  const [parts, former] = [partsOf(work), before ? partsOf(before) : new Map<string, MovedProduct>()]
  // a plan may have come from a phone after its card was merged
  for (const part of [...parts.values(), ...former.values()]) if (part.card) part.card = mergedCard(part.card)
  const area = treatedArea(work)
  const isOtherLand = !before || treatedArea(before) !== area
  const isMoved = work.from_date.getTime() !== before?.from_date.getTime()
  const counted = !!before && countsInStores(before)
  const joined = inherited(work, before ? new Map() : parts, area)
  const cards = new Map<string, string>()
  // asked once for all parts: each field's crops are looked for
  let grown: { crops: ItemMove['crop_areas'] } | undefined
  const crops = () => (grown ??= { crops: cropAreas(work) }).crops

  for (const [name, part] of parts) {
    const was = former.get(name)
    const isMeasured = !was || !sameMeasure(part, was) || isOtherLand
    const move = moves.get(name)
    // the storekeeper has none of it, and nothing of it is new
    if (!move && (!counts || (counted && !isMeasured && !isMoved))) continue
    const hadCard = was?.card === part.card
    const saved = { name, part, work, before, counts, area, crops, isMeasured, isMoved, hadCard }
    const card = cardOf(part, hadCard || !!work.merged_from?.length)
    if (card) cards.set(name, card._id)
    if (!move) {
      const made = card ? bookNew(saved, card, joined.get(name)) : bookOnDeleted(saved, joined.get(name))
      if (made) moves.set(name, made)
    } else if (card) rewrite(move, saved, card)
    else rewriteCosts(move, saved)
  }
  for (const [name, move] of moves) if (!parts.has(name)) change(move, marksOf('deleted', move))

  return newLinks(work, name => {
    const move = moves.get(name)
    const store_item_id = parts.has(name) && (move?.store_item_id ?? cards.get(name))
    const item_move_id = move && standingOf(move) !== 'deleted' ? move._id : undefined
    return store_item_id ? { store_item_id, item_move_id } : undefined
  })
}

function bookNew(saved: SavedPart, card: StoreItem, given?: Inherited): ItemMove | undefined {
  const { part, work, area } = saved
  const own = () => ({ amount: amountOn(card, part, area), with_card: isBeforeCount(card, work.from_date) })
  return insert(saved, card, given ?? own())
}

/** What joined works have taken from a card that was deleted since goes on costing what it did. */
function bookOnDeleted(saved: SavedPart, given?: Inherited): ItemMove | undefined {
  const card = StoreItems.findOne(saved.part.card)
  return card && given && insert(saved, card, { ...given, with_card: true })
}

function insert(saved: SavedPart, card: StoreItem, given: Inherited): ItemMove | undefined {
  if (!(given.amount > 0)) return undefined
  const marks = marksOf(given.with_card ? 'costs' : 'stock')
  return ItemMoves.findOne(ItemMoves.insert({ ...newMove(saved, card, given), ...marks }))
}

function rewrite(move: ItemMove, saved: SavedPart, card: StoreItem): void {
  const { name, part, work, before, counts, area, crops, isMeasured, isMoved, hadCard } = saved
  const amount = isMeasured ? amountOn(card, part, area) : move.amount
  const counted_on = move.store_item_id === card._id ? move.counted_on : undefined
  const isBefore =
    hadCard && !isMoved ? !!move.with_card : isBeforeCount(counted_on ? cardOfCount(move) : card, work.from_date)
  const standing = (): Standing => {
    // what the storekeeper has deleted comes back with a new amount
    if (!isMeasured && standingOf(move) === 'deleted') return 'deleted'
    if (counts && isBefore) return 'costs'
    return counts && amount > 0 ? 'stock' : 'waits'
  }
  change(move, {
    ...((isMeasured || isMoved) && {
      ...datesOf(work),
      store_item_id: card._id,
      counted_on,
      type: part.type,
      amount,
      crop_areas: crops(),
    }),
    ...detailsOf(work, before, name),
    ...marksOf(standing(), move, isBefore),
  })
}

/**
 * The stock of a deleted card is of no interest any more, but what the work has cost is: less when it was corrected, nothing
 * when it was called off.
 */
function rewriteCosts(move: ItemMove, { part, work, counts, area, crops, isMeasured, isMoved }: SavedPart): void {
  // that of a card which was merged into another stands there
  if (!['costs', 'waits'].includes(standingOf(move))) return
  const amount = (isMeasured && amountOnDeleted(part, area)) || move.amount
  change(move, {
    ...((isMeasured || isMoved) && { ...datesOf(work), amount, crop_areas: crops() }),
    ...marksOf(counts ? 'costs' : 'waits', move, true),
  })
}

/** A deleted activity's moves have nothing to come back with. */
export function withdrawWork(work: Activity): void {
  ItemMoves.update({ activity_id: work._id, ...inEconomics }, { $set: marksOf('deleted') }, { multi: true })
}

const datesOf = ({ from_date }: Activity) => ({ date: from_date, activity_from_date: from_date })
const sameMeasure = (a: MovedProduct, b: MovedProduct) =>
  a.amount === b.amount && a.unit === b.unit && a.card === b.card && a.type === b.type

function change(move: ItemMove, values: Partial<Record<keyof ItemMove, unknown>>): void {
  const news = Object.entries(values).filter(
    ([key, value]) => !same(move[key as keyof ItemMove] || null, value || null),
  )
  if (!news.length) return
  ItemMoves.update(move._id, { $set: Object.fromEntries(news) })
  Object.assign(move, values)
}

function newMove({ name, part, work, crops }: SavedPart, card: StoreItem, given: Inherited) {
  const { direction, type } = part
  return {
    store_item_id: card._id,
    direction,
    type,
    ...given,
    activity_id: work._id,
    activity_part: name,
    ...datesOf(work),
    crop_areas: crops(),
    machine_id: work.machine_id,
    ...(name === 'product' && { product_quality: work.activity_data?.product_quality }),
  }
}

/** The machine and the quality are passed on when they change in the work, whatever the amount. */
function detailsOf(work: Activity, before: Activity | undefined, name: string) {
  const quality = work.activity_data?.product_quality
  return {
    ...(work.machine_id !== before?.machine_id && { machine_id: work.machine_id }),
    ...(name === 'product' && !same(quality, before?.activity_data?.product_quality) && { product_quality: quality }),
  }
}

/** What grew on the land of the work, each crop with the first field it was met on. */
function cropAreas(work: Activity): ItemMove['crop_areas'] {
  const areas = new Map<string, { crop_id: string; crop_name: string; covered_area: number }>()
  const { land_areas = [] } = work
  const fieldIds = land_areas.map(area => area.land_area_id)
  const cropTakenFrom = takesCrop(work.activity_type) && cropsDuring(work, fieldIds)
  const cropsOn = (id: string, hectares: number): [crop: FieldCrop | undefined, part: number][] =>
    cropTakenFrom ? [[cropTakenFrom(id), 1]] : cropsWorked(work, id, hectares)
  const met = new Set<string>()
  for (const { land_area_id, covered_area } of land_areas) {
    if (covered_area === undefined || met.has(land_area_id)) continue
    met.add(land_area_id)
    for (const [crop, part] of cropsOn(land_area_id, covered_area))
      if (crop?.crop_name && !areas.has(crop._id))
        areas.set(crop._id, { crop_id: crop._id, crop_name: crop.crop_name, covered_area: covered_area * part })
  }
  return land_areas.length ? [...areas.values()] : undefined
}

/**
 * Of crops side by side the one that has as many hectares as were worked, else all of them, each with its part. What has a part of
 * the field alone has no more of the work than that.
 */
function cropsWorked({ from_date, to_date }: Activity, fieldId: string, hectares: number): [FieldCrop, number][] {
  const there = FieldCrops.findByLandAreaIdWithGroups(fieldId, from_date, to_date).fetch()
  const [main] = there
  if (!main) return []
  const isOnPart = there.length > 1 || !!main.covered_area
  const field = isOnPart ? Fields.findOne(owned(fieldId), withoutOutline) : undefined
  if (!field?.size) return [[main, 1]]
  const beside = there.filter(crop => crop !== main && standBeside(main, crop, field))
  if (!beside.length) return [[main, Math.min(1, (shareOfField(main, there, field) * field.size) / hectares)]]
  const parts = [main, ...beside].map((crop): [FieldCrop, number] => [crop, shareOfField(crop, there, field)])
  const meant = ofHectares(parts, hectares / field.size, ({ valid_from }) => valid_from <= from_date)
  return meant.map(([crop, share]) => [crop, share / Math.max(1, sumOfShares(meant))])
}
