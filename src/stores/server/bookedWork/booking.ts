import type { Activity } from '../../../activities/data/activityRecords.ts'
import { cropsDuring } from '../../../activities/data/harvestedCrop.ts'
import { treatedArea } from '../../../activities/data/treatedArea.ts'
import { same } from '../../../platform/data.ts'
import { type ItemMove, ItemMoves } from '../../data/itemMoves.ts'
import { isBeforeCount, type StoreItem, StoreItems } from '../../data/storeItems.ts'
import { mergedCard } from '../cards.ts'
import { amountOn, amountOnDeleted, cardOf } from './cardOfPart.ts'
import { cardOfCount } from './counted.ts'
import { type Inherited, inherited } from './inheritedMoves.ts'
import { countsInStores, newLinks, type MovedProduct, partsOf } from './movedProducts.ts'

/**
 * Brings the moves of an activity in step with it. A move is touched only when something about its part has changed:
 * the storekeeper may have corrected it, and the dose that then stands in the activity is a rounded one.
 */
export function bookWork(work: Activity, before?: Activity): ReturnType<typeof newLinks> {
  const moves = new Map(
    ItemMoves.find({ activity_id: work._id }, { sort: { created: 1 } }).map(move => [move.activity_part ?? '', move]),
  )
  const [parts, former] = [partsOf(work), before ? partsOf(before) : new Map<string, MovedProduct>()]
  for (const [name, part] of parts)
    if (part.card && part.card !== former.get(name)?.card) part.card = mergedCard(part.card)
  const [counts, counted] = [countsInStores(work), !!before && countsInStores(before)]
  if (!counts && !moves.size) return newLinks(work, () => undefined)
  const basis = basisOf(work)
  const wasBasis = before && basisOf(before)
  const cards = new Map<string, string>()
  const joined = inherited(work, before ? new Map() : parts, basis.area)

  for (const [name, part] of parts) {
    const was = former.get(name)
    const measured = !was || !sameMeasure(part, was) || basis.area !== wasBasis?.area
    const changed = measured || basis.date !== wasBasis?.date
    const move = moves.get(name)
    if (!move && (!counts || (counted && !changed))) continue
    const card = cardOf(part, was?.card === part.card || !!work.merged_from?.length)
    if (!card) {
      // the stock is of no interest any more, but what the work has cost is: less when it was corrected, nothing when called off
      if (move?.with_card || move?.withdrawn) {
        const amount = (measured && amountOnDeleted(part, basis.area)) || move.amount
        change(move, {
          ...(changed && { ...datesOf(work), amount, crop_areas: cropAreas(work) }),
          withdrawn: !counts,
          with_card: true,
        })
      }
      const [deleted, given] = [StoreItems.findOne(part.card), joined.get(name)]
      if (!move && deleted && given?.amount) {
        const onDeleted = { ...newMove(work, name, part, deleted, given), archived: new Date(), with_card: true }
        moves.set(name, ItemMoves.findOne(ItemMoves.insert(onDeleted))!)
      }
      continue
    }
    cards.set(name, card._id)
    if (!move) {
      const with_card = isBeforeCount(card, work.from_date)
      const given = joined.get(name) ?? { amount: amountOn(card, part, basis.area), with_card }
      const archived = given.with_card ? new Date() : null
      if (given.amount > 0)
        moves.set(name, ItemMoves.findOne(ItemMoves.insert({ ...newMove(work, name, part, card, given), archived }))!)
      continue
    }
    const stays = !move.archived || !!move.withdrawn || !!move.with_card || measured
    const amount = measured ? amountOn(card, part, basis.area) : move.amount
    const isSettled = was?.card === part.card && basis.date === wasBasis?.date
    const counted_on = move.store_item_id === card._id ? move.counted_on : undefined
    const countingCard = counted_on ? cardOfCount(move) : card
    const isBefore = stays && (isSettled ? !!move.with_card : isBeforeCount(countingCard, work.from_date))
    const live = counts && stays && amount > 0 && !isBefore
    change(move, {
      ...(changed && {
        ...datesOf(work),
        store_item_id: card._id,
        counted_on,
        type: part.type,
        amount,
        crop_areas: cropAreas(work),
      }),
      ...detailsOf(work, before, name),
      archived: live ? null : (move.archived ?? new Date()),
      withdrawn: !live && stays && !(isBefore && counts),
      with_card: isBefore,
    })
  }
  for (const [name, move] of moves)
    if (!parts.has(name)) change(move, { archived: move.archived ?? new Date(), withdrawn: false, with_card: false })

  return newLinks(work, name => {
    const move = moves.get(name)
    const store_item_id = parts.has(name) && (move?.store_item_id ?? cards.get(name))
    const kept = move && (!move.archived || move.withdrawn || move.with_card)
    return store_item_id ? { store_item_id, item_move_id: kept ? move._id : undefined } : undefined
  })
}

/** A deleted activity's moves have nothing to come back with. */
export function withdrawWork(work: Activity): void {
  const gone = { $set: { archived: new Date(), with_card: false } }
  const live = { $or: [{ archived: null }, { with_card: true }] }
  ItemMoves.update({ activity_id: work._id, ...live }, gone, { multi: true })
}

const basisOf = (work: Activity) => ({ area: treatedArea(work), date: work.from_date.getTime() })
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

function newMove(work: Activity, name: string, { direction, type }: MovedProduct, card: StoreItem, given: Inherited) {
  return {
    store_item_id: card._id,
    direction,
    type,
    ...given,
    activity_id: work._id,
    activity_part: name,
    ...datesOf(work),
    crop_areas: cropAreas(work),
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
  const cropOn = cropsDuring(work, fieldIds)
  for (const { land_area_id, covered_area } of land_areas) {
    if (covered_area === undefined) continue
    const crop = cropOn(land_area_id)
    if (crop?.crop_name && !areas.has(crop._id))
      areas.set(crop._id, { crop_id: crop._id, crop_name: crop.crop_name, covered_area })
  }
  return land_areas.length ? [...areas.values()] : undefined
}
