import { owned } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { KnownLand, landSince } from '../data/countedTwice.ts'
import { sameInstant } from '../data/endedFields.ts'
import { type Field, Fields, FieldsApi } from '../data/fields.ts'
import { landDuring } from '../data/validity.ts'

/** Outlines that are read at once: of long ones a hundred hold up everybody else. */
const PAGE = 20

/** The land that the farm has had since a day, read in pieces between which others have their turn. */
export async function landThere(since: Date): Promise<KnownLand> {
  const land = new KnownLand()
  const asked = landSince(since)
  for (let skip = 0; ; skip += PAGE) {
    const fields = Fields.find(asked, {
      fields: { name: 1, polygon: 1, size: 1 },
      sort: { _id: 1 },
      skip,
      limit: PAGE,
    })
    const page = fields.fetch()
    for (const field of page) land.add(field)
    if (page.length < PAGE) return land
    await new Promise(resolve => setImmediate(resolve))
  }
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

answer(FieldsApi.getLandBelow, ({ _id, valid_from, valid_to }) => {
  const field = Fields.findOne(owned(_id))
  const times = field?.polygon ? gainedBy(field, valid_from, valid_to) : []
  if (!field?.polygon || !times.length) return []
  const land = new KnownLand()
  const there = { $or: times.map(([from, to]) => landDuring(from, to)), _id: { $ne: _id } }
  for (const other of Fields.find(there).frozen()) land.add(other)
  return land.under({ polygon: field.polygon, size: field.size })
})
