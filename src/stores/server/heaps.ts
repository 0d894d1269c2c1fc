import { nameOfField } from '../../activities/data/fieldName.ts'
import { type Field, Fields } from '../../fields/data/fields.ts'
import { owned } from '../../platform/data.ts'
import { StoreItems } from '../data/storeItems.ts'

// Manure on a field is the same as that in the barn: people tell the two cards apart by the name of the field.

type Id = string | null | undefined
const ending = (field: string) => field && ` – ${field}`
const fieldName = (id: Id) => nameOfField((id ? Fields.findOne(owned(id)) : undefined) ?? {})

/** What a card is called once it lies on a field, or on none, and no more on the `former` one. */
export function nameOnField(name: string, field: Id, former?: Id): string {
  const own = name.replace(ending(fieldName(former)), '')
  const place = fieldName(field)
  return own.includes(place) ? own : (own + ending(place)).slice(0, 200)
}

Fields.after.update.push((field: Field, before: Field) => {
  const [now, was] = [field, before].map(each => ending(nameOfField(each))) as [string, string]
  if (!was || now === was) return
  for (const { _id, name } of StoreItems.find({ land_area_id: field._id }).fetch())
    if (name.endsWith(was)) StoreItems.change(_id, { $set: { name: name.slice(0, -was.length) + now } })
})
