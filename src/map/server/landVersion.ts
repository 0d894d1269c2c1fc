/*
 * Keeps one LandChanges record per farm, with a running count of changes and the ids of the fields
 * changed last. Hooks on fields, groups and crops feed it through note(). Browsers read it as a
 * publication that names the fields, or as a short version text that differs once something has
 * changed.
 */
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import { currentCaller } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { getLandVersion, LandChanges, NAMED_CHANGES } from '../data/landVersion.ts'

interface Owned {
  company_id?: string | undefined
  user_id?: string | undefined
}

function note({ company_id, user_id }: Owned, changed: readonly string[]): void {
  const farm = company_id ?? user_id
  if (!farm || !changed.length) return
  const known = LandChanges.findOne({ farm })
  const count = (known?.count ?? 0) + changed.length
  // Old ids fall off the front while count goes on rising, so a reader can tell from the count
  // that more has changed than is named.
  const fields = [...(known?.fields ?? []), ...changed].slice(-NAMED_CHANGES)
  if (known) LandChanges.update(known._id, { $set: { count, fields } })
  else LandChanges.insert({ farm, count, fields })
}

/** Tells of every change of a record which fields look different for it. */
function follow<D extends Owned>(
  { after }: { after: { [Kind in 'insert' | 'update' | 'remove']: ((document: D, before: D) => void)[] } },
  fieldsOf: (document: D) => readonly string[],
): void {
  after.insert.push(document => note(document, fieldsOf(document)))
  // A field that has just left a group looks different too, so the members from before count as
  // well; the Set names each field once.
  after.update.push((document, before) => note(document, [...new Set([...fieldsOf(before), ...fieldsOf(document)])]))
  after.remove.push(document => note(document, fieldsOf(document)))
}

type Group = Owned & { land_areas: readonly { land_area_id: string }[] }
const membersOf = (group: Group | undefined) => group?.land_areas.map(member => member.land_area_id) ?? []

follow(Fields, ({ _id }) => [_id])
follow(FieldsGroups, membersOf)
follow(FieldCrops, ({ land_area_id, land_areas_group_id }) => [
  ...(land_area_id ? [land_area_id] : []),
  ...(land_areas_group_id ? membersOf(FieldsGroups.findOne(land_areas_group_id)) : []),
])

const mine = () => {
  const { userId = '', user } = currentCaller()
  // Without a company both entries are the user's own id. The fixed order keeps the version text
  // the same between two calls.
  return LandChanges.find({ farm: { $in: [userId, user?.companyId ?? userId] } }, { sort: { farm: 1 } })
}
publish(LandChanges.PUB.MINE, mine, 'as asked')

/** What was changed past all records, by a newer version of the program, is new to everybody. */
const started = Date.now().toString(36)
// For a farm f with 7 changes the text is the start time followed by "-f:7"; a restart alone
// therefore makes a new version.
answer(getLandVersion, () => [started, ...mine().map(({ farm, count }) => `${farm}:${count}`)].join('-'))
