import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import { currentCaller } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { getLandVersion } from '../data/landVersion.ts'

interface Owned {
  company_id?: string | undefined
  user_id?: string | undefined
}

/** Counted since the start, which is a part of the version: what changed before is new to everybody. */
const started = Date.now().toString(36)
const changes = new Map<string, number>()

function count(...documents: Owned[]): void {
  const owners = new Set(documents.flatMap(({ company_id, user_id }) => [company_id, user_id]))
  for (const owner of owners) if (owner) changes.set(owner, (changes.get(owner) ?? 0) + 1)
}

for (const { after } of [Fields, FieldCrops, FieldsGroups]) {
  after.insert.push((document: Owned) => count(document))
  after.update.push((document: Owned, before: Owned) => count(document, before))
  after.remove.push((document: Owned) => count(document))
}

answer(getLandVersion, () => {
  const { userId = '', user } = currentCaller()
  return [started, changes.get(user?.companyId ?? '') ?? 0, changes.get(userId) ?? 0].join('-')
})
