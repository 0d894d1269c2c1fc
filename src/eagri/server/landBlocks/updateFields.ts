import { currentCaller, Failure, latinise, owned, ownedAlive, ownedWhere, same } from '../../../platform/data.ts'
import { answer, transact } from '../../../platform/server.ts'
import { dayOf, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { isTangled, oturf, Tangled } from '../../../core/data/geometry/index.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import { sameInstant } from '../../../fields/data/endedFields.ts'
import { momentOf } from '../../../fields/data/fieldsOnBlock.ts'
import { fieldDivided, fieldEnded, fieldsMerged } from '../../../fields/data/hangsOnField.ts'
import { landUseOf, mayChooseLandUse } from '../../../fields/data/landUses.ts'
import { hectaresWithin, mustHaveLand } from '../../../fields/data/outlineCheck.ts'
import { mustBeCutSoon } from '../../../fields/data/passedOn.ts'
import { mayBeOtherLand } from '../../../fields/data/sizeChange.ts'
import { EagriLandAreas, EagriLandAreasApi, ListedField } from '../../data/landBlocks.ts'
import { alive } from '../../../fields/data/validity.ts'
import { fieldsEver, isAllOf, mustFit } from './covering.ts'
import { mustBeUnchanged } from './changedMeanwhile.ts'
import { parcelOf } from '../portal/writing/partOfBlock.ts'
import { outlineIn } from './outlines.ts'

/**
 * Makes the fields of a block those of the list. What land of theirs became other fields stays in the seasons that it had,
 * so a field that was divided or joined ends, as it does on the map, even if the list goes on calling a part by its name.
 * What is missing from the list, and nothing takes its place, is archived. A field that has other hectares since a day ends
 * too, and goes on as another.
 */
answer(EagriLandAreasApi.updateFields, ({ code, square, fields, validIn, before: began, resizedSince }) => {
  if (!code || !square) throw new Failure(404, 'fields.blocks.unknown')
  transact(() => {
    const now = new Date()
    const day = momentOf(validIn, now)
    const block = blockOf(code, square)
    const listed = fields.map(asListed)
    if (began?.fields) mustBeUnchanged(landOf(code, square).land_area?.IDDPB, day, began.fields.map(asListed), listed)
    const current = Fields.findFieldsByCodeSquare(code, square, day).fetch()
    const replaced = takeBack(listed, day)
    const before = fieldsEver(code, square)
    for (const given of listed) given._id ??= savedBefore(given, before, listed, day)
    const ids = listed.flatMap(({ _id }) => _id ?? [])
    const gone = Fields.find(owned(current.map(field => field._id).filter(id => !ids.includes(id)))).fetch()
    const stored = new Map(
      Fields.find(ownedAlive(ids))
        .fetch()
        .map(field => [field._id, field]),
    )
    const begun = listed.filter(({ _id }) => !_id)
    const starts = begun.map(({ valid_from }) => valid_from ?? now)
    const since = resizedSince && (dayOf(resizedSince) === dayOf(now) ? now : startOfDay(resizedSince))
    const begin = starts.length
      ? starts.reduce((one, other) => (other < one ? other : one))
      : (since ?? startOfDay(day))

    /** Gives land to a new field, takes that of one which is gone, or has had other hectares before. */
    function isReshaped(field: Field, { size }: ListedField): boolean {
      const more = (size ?? field.size ?? 0) - (field.size ?? 0)
      if (since && mayBeOtherLand(field.size ?? 0, size ?? field.size ?? 0)) {
        if (since <= field.valid_from) throw new Failure(501, 'fields.size.notThen')
        return true
      }
      return more < 0 ? begun.length > 0 : more > 0 && gone.length > 0
    }
    const makesWay = (field: Field, { valid_to }: ListedField) =>
      !!valid_to && begun.length > 0 && startOfDay(valid_to) <= begin && (!field.valid_to || field.valid_to > begin)
    const replacedToo = listed.flatMap(given => {
      const field = stored.get(given._id ?? '')
      return field && (makesWay(field, given) || isReshaped(field, given)) ? field : []
    })
    const onceFree = (from: Date) => afterThose([...gone, ...replacedToo], before, from, now)
    for (const given of begun) given.valid_from = onceFree(given.valid_from ?? now)
    const at = onceFree(begin)

    /** One that takes all the land that is gone has its outline too: its own alone would not bear the hectares out. */
    const grown = listed.filter(given => (given.size ?? 0) > (stored.get(given._id ?? '')?.size ?? Infinity))
    const outlines = [...gone, stored.get(grown[0]?._id ?? '')].map(field => field?.polygon)
    const joined = gone.length && grown.length === 1 && !begun.length ? outlineOfAll(outlines) : undefined

    const former = [...gone]
    const made: Field[] = []
    for (const given of listed) {
      const field = stored.get(given._id ?? '')
      const values = { ...valuesOf(given, field), last_update: now }
      const follows = (polygon: Field['polygon']) => {
        const can_update = listed.length === 1 && isAllOf(block, day, { polygon, size: values.size ?? field?.size })
        // what it had on a past day is told by the versions of its block from now on, so these must be the latest
        const known = can_update && Number(block?.land_area?.VYMERA) ? block : undefined
        const parcel = known?.land_area && parcelOf(known.land_area, known.land_area_hist)
        return { can_update, ...(parcel && { parcel }) }
      }
      if (!given._id) {
        const land = replaced.get(given) ?? usedAs(current, landOf(code, square))
        if (!replaced.has(given)) mustHaveLand(given.size)
        made.push(insert({ ...land, ...values, ...follows(land.polygon) }))
      } else if (field && !makesWay(field, given) && isReshaped(field, given)) {
        const { _id, user_id: _u, company_id: _c, created: _d, ...kept } = field
        former.push(field)
        const polygon = joined ?? kept.polygon
        made.push(insert({ ...kept, ...values, ...follows(polygon), polygon, valid_from: at, previous_field_id: _id }))
      } else {
        // whoever only renames a field says nothing of its land, which may be measured and drawn by himself
        const isMeasured = !!values.size && values.size !== field?.size
        const measured = isMeasured ? follows(field?.polygon) : {}
        Fields.change(ownedAlive(given._id), { $set: { ...sized(values, field), ...measured } })
        const { valid_to } = values
        if (!field || !valid_to || same(field.valid_to, valid_to)) continue
        if (makesWay(field, given)) former.push({ ...field, valid_to })
        else fieldEnded({ field, at: valid_to })
      }
    }
    if (made.length) {
      const parts = made.map(({ polygon }) => polygon)
      mustBeCutSoon(former, parts)
      replace(former, made, at)
    } else Fields.archiveFields(gone.map(field => field._id))
    if (block) mustFit(block, before, fieldsEver(code, square))
  })
})

function outlineOfAll(outlines: readonly Field['polygon'][]): Field['polygon'] {
  const known = outlines.filter(outline => !!outline)
  if (known.length < outlines.length) return undefined
  // parts made in the list all have the outline of their block
  if (known.every(outline => same(outline, known[0]))) return known[0]
  if (isTangled(...known)) throw new Tangled()
  return oturf.unionAll(known)?.geometry
}

const asListed = (field: unknown): ListedField => ListedField.clean(field, { insert: false, clearing: true })

/**
 * A field that a colleague has divided or joined meanwhile, and that is wanted all the same, takes the place of what it
 * became: opened again, it would have lost its crop, and stand beside its successors in the seasons since.
 */
function takeBack(listed: readonly ListedField[], day: Date): Map<ListedField, Pick<Field, 'land_area' | 'polygon'>> {
  const isOver = ({ archived, valid_to }: Field) => !!archived || (!!valid_to && valid_to < day)
  const known = Fields.find(owned(listed.flatMap(({ _id }) => _id ?? []))).fetch()
  const over = new Map(known.filter(isOver).map(field => [field._id, field]))
  return new Map(
    listed.flatMap(given => {
      const field = over.get(given._id ?? '')
      if (!field) return []
      delete given._id
      given.valid_from = startOfDay(day)
      return [[given, { land_area: field.land_area, polygon: field.polygon }] as const]
    }),
  )
}

/**
 * The editor names whole days, and land is divided and joined in the course of one. What takes its place begins after
 * that: until then it would count twice, and a field that had no time of its own would take the work that was written
 * down on it out of the record books.
 */
function afterThose(
  former: readonly Pick<Field, 'valid_from'>[],
  known: readonly Pick<Field, 'valid_to'>[],
  begin: Date,
  now: Date,
): Date {
  const end = endOfDay(begin)
  const begun = former.map(({ valid_from }) => valid_from).filter(at => at >= begin && at < end && at <= now)
  const ended = known.flatMap(({ valid_to: at }) => (at && at > begin && at < end ? at : []))
  const last = Math.max(...[...begun, ...ended].map(Number))
  if (!Number.isFinite(last)) return begin
  return new Date(Math.max(last + 1, dayOf(begin) === dayOf(now) ? now.getTime() : 0))
}

/**
 * The list may be saved twice, say from another tab: what is new in it then is there already, with its crops. That holds
 * for what begins later too, which the list of the day doesn't have.
 */
function savedBefore(
  { name, size, valid_from }: ListedField,
  known: Pick<Field, '_id' | 'name' | 'size' | 'valid_from' | 'valid_to'>[],
  listed: readonly ListedField[],
  day: Date,
) {
  const isSame = (field: (typeof known)[number]) =>
    name && field.name === name && field.size === size && (!field.valid_to || field.valid_to >= day)
  const begins = (at: Date) => (valid_from ? dayOf(at) === dayOf(valid_from) : at <= day)
  return known.find(field => isSame(field) && begins(field.valid_from) && !listed.some(({ _id }) => _id === field._id))
    ?._id
}

/** The editor names whole days, and a field that was divided on the map has begun at an instant of one. */
function valuesOf({ _id: _, ...given }: ListedField, stored?: Field) {
  const { name, valid_from, valid_to } = given
  return {
    ...given,
    ...(name && { name_na: latinise(name) }),
    ...(valid_from && { valid_from: sameInstant(valid_from, stored?.valid_from) }),
    ...(valid_to && { valid_to: sameInstant(endOfDay(valid_to), stored?.valid_to) }),
  }
}

/** Hectares that stood before may stay: the registry has its own, and whoever only renames a field can't help them. */
const sized = <V extends { size?: number | null | undefined }>(
  values: V,
  { polygon, size }: Partial<Pick<Field, 'polygon' | 'size'>> = {},
): V => (values.size && values.size !== size ? { ...values, size: hectaresWithin(polygon, values.size) } : values)

function insert(field: Record<string, unknown> & Partial<Pick<Field, 'polygon' | 'size'>>): Field {
  return Fields.findOne(Fields.insert(sized(field, { polygon: field.polygon }) as never))!
}

const blockOf = (code: string, square: string) =>
  EagriLandAreas.findEagriLandAreaByCodeSquareUser(code, square, currentCaller().user)

/** Of a block that the farm has never loaded, as after an import, the largest field there says what is known. */
function landOf(code: string, square: string): Pick<Field, 'land_area' | 'polygon'> {
  const block = blockOf(code, square)
  if (block?.land_area) return { land_area: block.land_area, polygon: outlineIn(block.land_area) ?? block.polygon }
  const onBlock = ownedWhere({ ...alive, 'land_area.ZKOD': code, 'land_area.CTVEREC': square })
  const field = Fields.findOne(onBlock, { sort: { size: -1 } })
  if (!field) throw new Failure(404, 'fields.blocks.unknown')
  return { land_area: field.land_area, polygon: field.polygon }
}

/** What the farmer himself has said of the use of his land holds for its parts too. */
function usedAs(
  fields: readonly Pick<Field, '_id'>[],
  land: Pick<Field, 'land_area' | 'polygon'>,
): Pick<Field, 'land_area' | 'polygon'> {
  if (!mayChooseLandUse(land)) return land
  const largest = Fields.findOne(owned(fields.map(({ _id }) => _id)), { sort: { size: -1 } })
  return { ...land, land_area: { ...land.land_area, ...landUseOf(largest?.land_area?.KULTURA) } }
}

/** Passes on what grows where one became several, or several one, and ends the former fields. */
function replace(former: readonly Field[], made: readonly Field[], at: Date): void {
  const [field, one] = [former[0], made[0]]
  if (!field || !one) return
  if (former.length === 1) {
    Fields.update(owned(made.map(part => part._id)), { $set: { previous_field_id: field._id } }, { multi: true })
    fieldDivided({ field, parts: made, at })
  } else if (made.length === 1) {
    // of several that became one, none is the former one
    Fields.update(one._id, { $unset: { previous_field_id: true } })
    fieldsMerged({ fields: former, made: one, at })
  } else {
    const partsOf = ({ _id }: Field) => made.filter(({ previous_field_id }) => previous_field_id === _id)
    const gone = former.filter(each => !partsOf(each).length)
    const begun = made.filter(({ previous_field_id }) => !previous_field_id)
    // where all former fields have a rest, what is new has been cut off the one that lost most
    const lost = (each: Field) => partsOf(each).reduce((left, { size = 0 }) => left - size, each.size ?? 0)
    const [giver] = gone.length ? [] : former.toSorted((one, other) => lost(other) - lost(one))
    if (giver)
      for (const part of begun) {
        part.previous_field_id = giver._id
        Fields.update(part._id, { $set: { previous_field_id: giver._id } })
      }
    for (const each of former) if (!gone.includes(each)) fieldDivided({ field: each, parts: partsOf(each), at })

    if (gone.length > 1 && begun.length > 1) {
      // which of the new ones has whose land, nobody has said: each has a share of all that is gone
      const whole = [joinedFor(gone, at)]
      replace(gone, whole, at)
      replace(whole, begun, at)
    } else if (gone.length && begun.length) replace(gone, begun, at)
    else for (const each of gone) fieldEnded({ field: each, at })
  }

  for (const { _id, valid_from, valid_to } of former)
    if (valid_from >= at) Fields.archiveFields([_id])
    else if (!valid_to || valid_to >= at) Fields.updateValidTo(currentCaller().userId, _id, new Date(at.getTime() - 1))
}

/** The land of several fields for the instant in which it is divided anew. */
const joinedFor = (fields: readonly Field[], valid_from: Date): Field =>
  insert({
    valid_from,
    land_area: fields[0]?.land_area,
    can_update: false,
    last_update: new Date(),
    name: fields.map(({ name }) => name).join(' + '),
    size: fields.reduce((sum, { size = 0 }) => sum + size, 0),
  })
