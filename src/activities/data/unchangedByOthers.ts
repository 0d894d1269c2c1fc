import { type Attributes, contested } from '../../definitions/data/attributeChanges.ts'
import { Failure, only, unchangedSince } from '../../platform/data.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import type { Activity } from './activityRecords.ts'
import { toldByBoth } from './timeOfWork.ts'

type Fields = Partial<Record<keyof Activity, unknown>>
interface Booked {
  id?: string
  input_id?: string | null
  input_name?: string | null
  store_item_id?: string | null
  store_filled_in?: boolean | null
  item_move_id?: string | null
  gave_way?: string | null
  protection?: { reason?: string; targetOrganism?: string } | null
}

const isRecord = (value: unknown): value is Booked =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && !(value instanceof Date)

/**
 * Without the link to the stock move; a card that was to be made has been made by now, and one that a form has filled in is
 * settled. What a product is for the register has told once it was stored, if a device without a signal couldn't.
 */
export function unbooked(part: unknown, stored: unknown): unknown {
  if (!isRecord(part)) return part
  const { item_move_id: _, gave_way: __, store_filled_in: isFilledIn, ...own } = part
  // the farm may have renamed its product meanwhile
  const isSame = isRecord(stored) && !!own.input_id && own.input_id === stored.input_id
  if (isSame && stored.input_name) own.input_name = stored.input_name
  const known = (isRecord(stored) && stored.protection) || {}
  if (own.protection || known.reason) {
    const { reason, targetOrganism, ...others } = own.protection ?? {}
    const isOnlyOne = known.reason === known.targetOrganism && !targetOrganism
    const against = targetOrganism || ((isOnlyOne || !reason) && known.targetOrganism)
    const purpose = reason || known.reason
    own.protection = { ...others, ...(purpose && { reason: purpose }), ...(against && { targetOrganism: against }) }
  }
  const { store_item_id: card, store_filled_in: isNobodys } = isRecord(stored) ? stored : {}
  // anything else is a colleague's choice
  const isSettled = isFilledIn && isNobodys && [card, own.store_item_id].includes(StoreItems.DO_NOT_USE_STORE)
  const isOpen = isSettled || own.store_item_id === StoreItems.CREATE_NEW_STORE_SELECT_VALUE
  return isOpen && card ? { ...own, store_item_id: card } : own
}

/** What all of the field has is noted by the server; a device without a signal may not know it. */
function withoutWhole(areas: unknown): unknown {
  if (!Array.isArray(areas)) return areas
  return areas.map((area: NonNullable<Activity['land_areas']>[number]) => ({ ...area, full_area: undefined }))
}

const inputsOf = ({ inputs }: Fields) => (Array.isArray(inputs) ? (inputs as unknown[]) : undefined)

/** The fields without what the server and the warehouses have written into them: that is no colleague's change. */
function byPeople<F extends Fields>(fields: F, stored: Activity): F {
  const { inputs: known = [], fuel, activity_data } = stored
  const inputs = inputsOf(fields)?.map(input =>
    unbooked(
      input,
      known.find(({ id }) => isRecord(input) && id === input.id),
    ),
  )
  return {
    ...fields,
    ...(inputs && { inputs }),
    ...('land_areas' in fields && { land_areas: withoutWhole(fields.land_areas) }),
    ...('fuel' in fields && { fuel: unbooked(fields.fuel, fuel) }),
    ...('activity_data' in fields && { activity_data: unbooked(fields.activity_data, activity_data) }),
  }
}

/** Refuses what would undo a colleague's change to the same fields. */
export function unchangedByOthers(
  stored: Activity,
  { custom_attributes: known, ...before }: Fields,
  wanted: Fields,
): void {
  const attributesOf = (fields: Fields) => fields.custom_attributes as Attributes
  const keys = contested(attributesOf(stored), known as Attributes, attributesOf(wanted))
  const asked = <F extends Fields>(fields: F): F => ({
    ...byPeople(fields, stored),
    ...(keys.length && { custom_attributes: only(attributesOf(fields), keys) }),
  })
  try {
    unchangedSince(asked(stored), asked(keys.length ? { ...before, custom_attributes: known } : before), asked(wanted))
  } catch (refusal) {
    throw refusal instanceof Failure ? toldByBoth(refusal, stored, wanted) : refusal
  }
}
