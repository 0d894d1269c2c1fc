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
import type { Said } from '../data/selectedActivities.ts'
import { sowingIn } from '../data/sownCrop.ts'

/**
 * Whoever records no crops isn't asked about those that he sows. The question waits here, under the id of his work, for anybody
 * who does, with what had been sown before he wrote.
 */
const Unasked = collection('Orvana.UnaskedSowings', record({ ...SchemaDefs.base(), before: sowing() }))

const sownIn = (work: Activity | undefined) =>
  work && !work.archived && !work.is_not_confirmed ? sowingIn(work) : undefined

function keepQuestion(work: Activity, stored?: Activity): void {
  const [before, after] = [stored, work].map(sownIn)
  const isAsked = !currentCaller().userId || EDIT_CROPS.some(userIsInRoleOrIsCompanyAdmin)
  if (isAsked || !after || same(before, after) || Unasked.findOne(owned(work._id))) return
  Unasked.insert({ _id: work._id, before })
}
Activities.after.insert.push(work => keepQuestion(work))
Activities.after.update.push(keepQuestion)

function changesFor(asked: AskedSowing): (fieldId: string) => CropOfSowing[] {
  const { userId } = currentCaller()
  const worksOf = (filter: ActivityFilter) => Activities.find(ownedWhere(genFilterQuery(filter, userId))).frozen()
  return cropsOfSowing(asked, worksOf, userId)
}

answer(ActivitiesApi.getCropsOfSowing, async given => {
  const unasked = given._id && Unasked.findOne(owned(given._id))
  const asked = unasked ? { ...given, before: unasked.before } : given
  const changeOn = changesFor(asked)
  const changes: CropOfSowing[] = []
  for await (const id of inTurns(fieldsOf(asked))) changes.push(...changeOn(id))
  return changes
})

answer(ActivitiesApi.getUnaskedSowings, async () => {
  currentCaller().unblock()
  const open: { work: Said; after: NonNullable<ReturnType<typeof sowingIn>> }[] = []
  for await (const { _id, before } of inTurns(Unasked.find(ownedWhere()).frozen())) {
    const own = Activities.findOne(owned(_id))
    const work = own?.archived ? holderOf(own) : own
    const after = sownIn(work)
    const asked = { _id, before, after }
    const changeOn = changesFor(asked)
    if (!after || ![...fieldsOf(asked)].some(id => changeOn(id).length)) {
      Unasked.remove(owned(_id))
      continue
    }
    const { done, from_date, land_areas, inputs } = work!
    open.push({ work: { _id, done, from_date, land_areas, inputs }, after })
  }
  const crops = new Map<string, string>()
  return open
    .sort((one, other) => +one.after.day - +other.after.day)
    .flatMap(({ work, after: { fieldIds, crop_id } }) => {
      if (fieldIds.some(id => (crops.get(id) ?? crop_id) !== crop_id)) return []
      for (const id of fieldIds) crops.set(id, crop_id)
      return work
    })
})

answer(ActivitiesApi.leaveCropsOfSowings, ids => void Unasked.remove(owned(ids)))
