import { owned } from '../../platform/data.ts'
import { answer, inTurns } from '../../platform/server.ts'
import { eachField, KnownLand, type LandBelow, landSince } from '../data/countedTwice.ts'
import { sameInstant } from '../data/endedFields.ts'
import { type Field, Fields, FieldsApi } from '../data/fields.ts'
import { BECAME, MADE_OF, relativesOf } from '../data/relatives.ts'
import { landDuring } from '../data/validity.ts'

/** The land that the farm has had since a day. */
export async function landThere(since: Date): Promise<KnownLand> {
  const land = new KnownLand()
  for await (const field of inTurns(eachField(landSince(since), { name: 1, polygon: 1, size: 1 }))) land.add(field)
  return land
}

/** The times, each with its first and last instant, that a field doesn't have yet. One in the archive has none. */
function gainedBy(field: Field, from = field.valid_from, to?: Date): [Date, Date | undefined][] {
  if (field.archived) return [[field.valid_from, field.valid_to]]
  const [began, ended] = [field.valid_from, field.valid_to]
  const [since, until] = [sameInstant(from, began), sameInstant(to, ended)]
  return [
    ...(since < began ? [[since, new Date(began.getTime() - 1)] as [Date, Date]] : []),
    ...(ended && (!until || until > ended) ? [[new Date(ended.getTime() + 1), until] as [Date, Date | undefined]] : []),
  ]
}

/** What the field would count a second time if it were there from one day to another. */
export function landBelow(field: Field, from?: Date, to?: Date, besides: readonly string[] = []): LandBelow[] {
  const times = field.polygon ? gainedBy(field, from, to) : []
  if (!field.polygon || !times.length) return []
  const land = new KnownLand()
  const there = { $or: times.map(([since, until]) => landDuring(since, until)), _id: { $nin: [field._id, ...besides] } }
  for (const other of Fields.find(there).frozen()) land.add(other)
  return land.under({ polygon: field.polygon, size: field.size })
}

answer(FieldsApi.getLandBelow, ({ _id, valid_from, valid_to }) => {
  const field = Fields.findOne(owned(_id))
  if (!field) return []
  // what it was made of, or has become, is no question: that has to let the land go first
  const related = [MADE_OF, BECAME].flatMap(way => relativesOf([field], way)).map(other => other._id)
  return landBelow(field, valid_from, valid_to, related)
})
