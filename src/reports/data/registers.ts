/*
 * Gathers the fertilizer ids that some works name, fetches these at once in a single call, and
 * answers lookups from memory. The other registers wait for the first lookup that needs them and
 * are then kept by `once` as long as the returned object lives.
 */
import type { Activity } from '../../activities/data/activities.ts'
import { Rules } from '../../activities/data/decreeRules.ts'
import { EagriFeedingCategories } from '../../eagri/data/codeLists/codeLists.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import type { Fertilizer } from '../../eagri/data/codeLists/fertilizers.ts'
import { ownedWhere } from '../../platform/data.ts'
import type { Registers } from './fertilizerRows.ts'
import { decimal } from './nutrients.ts'

/** Reads what the works name, each register once and only when it is needed. */
export function registersFor(
  works: Iterable<Pick<Activity, 'inputs'>>,
  fertilizersOf: (ids: string[]) => readonly Fertilizer[],
): Registers {
  const ids = new Set<string>()
  for (const { inputs = [] } of works)
    for (const { input_type, input_id } of inputs) if (input_type === 'fertilizer' && input_id) ids.add(input_id)
  const fertilizers = new Map(fertilizersOf([...ids]).map(each => [each._id, each]))

  const grazing = once(() => Rules.r377.a3B)
  const categories = once(() => new Map(EagriFeedingCategories.find().map(each => [each.Kod, each])))
  // Crops without a limit are left out of the map, so `limit2012` gives undefined for them just as
  // for an unknown id.
  const limits = once(() => {
    const limited = { 'lpi:LIMITN2012': { $ne: null } }
    const crops = EagriCrops.find(ownedWhere(limited, true)).frozen()
    return new Map(crops.map(crop => [crop._id, decimal(crop['lpi:LIMITN2012'])]))
  })
  return {
    fertilizer: id => fertilizers.get(id),
    feedingCategory: code => categories().get(code),
    grazingManure: code => grazing().find(each => each.feeding_category_ids.includes(code)),
    limit2012: cropId => limits().get(cropId),
  }
}

function once<T>(read: () => T): () => T {
  // The wrapper marks that the read is done, so even a result of undefined isn't read again; a
  // read that throws stores nothing and is tried anew.
  let value: { is: T } | undefined
  return () => (value ??= { is: read() }).is
}
