import { Activities } from '../../../activities/data/activityRecords.ts'
import { remember } from '../../../activities/data/rewritten.ts'
import { treatedArea } from '../../../activities/data/treatedArea.ts'
import { ActivityType } from '../../../core/data/activityTypes.ts'
import { Fuel } from '../../../core/data/fuel.ts'
import { Units } from '../../../core/data/units.ts'
import type { ItemMove } from '../../data/itemMoves.ts'
import { StoreItems } from '../../data/storeItems.ts'
import { exactAmount } from '../ledger.ts'
import { amountInWork } from './cardOfPart.ts'

/**
 * The storekeeper has weighed the harvest, or read the tank's meter: what he corrects in a move, the activity says too. It is
 * written past the activity's hooks, which would work out the move anew from the rounded dose.
 */
export function writeBack({ activity_id, activity_part = '', store_item_id, amount }: ItemMove): void {
  const work = activity_id ? Activities.findOne(activity_id) : undefined
  const card = StoreItems.findOne(store_item_id)
  const unit = card?.unit
  if (!work || !card || !unit) return
  /** Nothing where it can't be said, as for a dose on no land. */
  const inUnitOf = (given: string | undefined) => {
    const converted = amountInWork(card, amount, given ?? unit, treatedArea(work))
    return converted === undefined ? undefined : exactAmount(converted)
  }
  const set = (path: string, value: number | undefined) => {
    if (value !== undefined) Activities.direct.update(work._id, { $set: { [path]: value } })
  }
  const { activity_type, activity_data: data, inputs = [] } = work
  if (activity_part === 'product') {
    if (activity_type === ActivityType.MOVING) set('activity_data.amount', inUnitOf(data?.unit))
    else if (activity_type !== ActivityType.MOVINGTOFIELD) set('activity_data.yield', inUnitOf(data?.yield_unit))
  }
  if (activity_part === 'fuel') {
    const litres = inUnitOf(Units.L.value)
    // other work tells its diesel in the same unit, and is merged with this one only as long as both do
    const litresOfOne = Fuel.getFuelTaken({ ...work, fuel: { ...work.fuel, consumed: 1 } })
    if (litres !== undefined && litresOfOne) set('fuel.consumed', exactAmount(litres / litresOfOne))
  }
  const place = inputs.findIndex(input => activity_part === `input ${input.id}`)
  if (place >= 0) set(`inputs.${place}.dose`, inUnitOf(inputs[place]!.dose_unit))
  remember(work)
}

/** Of a deleted move the activity keeps the amount alone, as of what came from elsewhere. */
export function unlink({ _id, activity_id }: ItemMove): void {
  const work = activity_id ? Activities.findOne(activity_id) : undefined
  if (!work) return
  const { inputs = [], fuel, activity_data } = work
  const holders: [path: string, holder: { item_move_id?: string | undefined } | undefined][] = [
    ['fuel', fuel],
    ['activity_data', activity_data],
    ...inputs.map((input, i): [string, typeof input] => [`inputs.${i}`, input]),
  ]
  for (const [path, holder] of holders)
    if (holder?.item_move_id === _id)
      Activities.direct.update(work._id, { $set: { [`${path}.item_move_id`]: undefined } })
}
