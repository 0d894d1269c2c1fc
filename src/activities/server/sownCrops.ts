import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import { EDIT_CROPS } from '../../fields/data/permissions.ts'
import {
  collection,
  currentCaller,
  owned,
  ownedWhere,
  record,
  same,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { answer, inTurns } from '../../platform/server.ts'
import { Activities, ActivitiesApi, type Activity } from '../data/activities.ts'
import { type AskedSowing, type CropOfSowing, cropsOfSowing, fieldsOf } from '../data/cropsOfSowing.ts'
import { genFilterQuery } from '../data/filterQuery.ts'
import { sowing } from '../data/questions.ts'
import { holderOf } from '../data/saving.ts'
import type { ActivityFilter } from '../data/schemas/filters.ts'
import { sowingIn } from '../data/sowingIn.ts'
import { cropsBefore } from './cropsBefore.ts'

/**
 * Whoever records no crops isn't asked about those that he sows, nor about those whose sowing he takes back. The question waits
 * here, under the id of his work, for anybody who does, with what had been sown before he wrote, and what by the time that he
 * took it back.
 */
const Unasked = collection(
  'Orvana.UnaskedSowings',
  record({ ...SchemaDefs.base(), before: sowing(), last: sowing() }),
  { indexes: ['company_id', 'user_id'] },
)

const sownIn = (work: Activity | undefined) =>
  work && !work.archived && !work.is_not_confirmed ? sowingIn(work) : undefined

function keepQuestion(_id: string, before: Activity | undefined, after: Activity | undefined): void {
  const [was, is] = [before, after].map(sownIn)
  const isAsked = !currentCaller().userId || EDIT_CROPS.some(userIsInRoleOrIsCompanyAdmin)
  // what was merged is still sown, by the whole
  if (isAsked || same(was, is) || after?.merged_to) return
  if (!Unasked.findOne(owned(_id))) Unasked.insert({ _id, before: was })
  else if (!is) Unasked.update(owned(_id), { $set: { last: was } })
}
Activities.after.insert.push(work => keepQuestion(work._id, undefined, work))
Activities.after.update.push((work, stored) => keepQuestion(work._id, stored, work))
Activities.after.remove.push(work => keepQuestion(work._id, work, undefined))

/** What is kept of a work, and what that has sown by now. */
function askedOf(_id: string) {
  const kept = Unasked.findOne(owned(_id))
  const own = kept && Activities.findOne(owned(_id))
  const after = sownIn(own?.archived ? holderOf(own) : own)
  // somebody may have recorded the crop before its sowing was taken back
  return { _id, before: kept?.before ?? (after ? undefined : kept?.last), after }
}

const worksOf = (filter: ActivityFilter) =>
  Activities.find(ownedWhere(genFilterQuery(filter, currentCaller().userId))).frozen()

answer(ActivitiesApi.getCropsOfSowing, async given => {
  const isKept = !!given._id && !!Unasked.findOne(owned(given._id))
  const asked = isKept ? { ...given, before: askedOf(given._id!).before } : given
  const asBefore = asked.alone ? cropsBefore(asked, worksOf) : undefined
  if (asBefore) return asBefore
  const changeOn = cropsOfSowing(asked, worksOf, currentCaller().userId)
  const changes: CropOfSowing[] = []
  for await (const id of inTurns(fieldsOf(asked))) changes.push(...changeOn(id))
  return changes
})

answer(ActivitiesApi.getUnaskedSowings, async () => {
  currentCaller().unblock()
  const kept: ReturnType<typeof askedOf>[] = []
  for await (const { _id } of inTurns(Unasked.find(ownedWhere()).frozen())) kept.push(askedOf(_id))
  const dayOfSowing = ({ before, after }: AskedSowing) => Number((after ?? before)?.day)
  // a crop that was never sown would stand in the way of all others
  kept.sort((one, other) => Number(!!one.after) - Number(!!other.after) || dayOfSowing(one) - dayOfSowing(other))

  const crops = new Map<string, string>()
  const open: typeof kept = []
  for await (const { _id } of inTurns(kept)) {
    const asked = askedOf(_id)
    const { crop_id = '' } = asked.after ?? asked.before ?? {}
    const fieldIds = [...fieldsOf(asked)]
    if (fieldIds.some(id => (crops.get(id) ?? crop_id) !== crop_id)) continue
    if ((await ActivitiesApi.getCropsOfSowing.call({ ...asked, alone: true })).length) {
      for (const id of fieldIds) crops.set(id, crop_id)
      open.push(asked)
      // its driver may have changed it meanwhile
    } else if (same(askedOf(_id), asked)) Unasked.remove(owned(_id))
  }
  return open
})

answer(ActivitiesApi.leaveCropsOfSowings, ids => void Unasked.remove(owned(ids)))
