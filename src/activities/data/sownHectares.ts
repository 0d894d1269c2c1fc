import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { ownedWhere } from '../../platform/data.ts'
import { Activities } from './activityRecords.ts'
import { areOnWhole } from './fateOfCrop.ts'
import { genFilterQuery } from './filterQuery.ts'
import { dayOfSowing, knownLand } from './knownLand.ts'

/** Hectares of its field that a crop was sown on, if that was only a part, though it may be recorded for all of it. */
export function hectaresSown(crop: FieldCrop, field: Readonly<Field>): number | undefined {
  const sowing = { ...crop, day: dayOfSowing(crop) }
  const known = knownLand([field], [sowing], undefined, filter =>
    Activities.find(ownedWhere(genFilterQuery(filter))).frozen(),
  )
  const { hectares, share } = known(field).sownAs(sowing)
  return areOnWhole([{ share }]) ? undefined : hectares
}
