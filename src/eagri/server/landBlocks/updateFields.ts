import { currentCaller, Failure, latinise, owned, ownedAlive, ownedWhere, same } from '../../../platform/data.ts'
import { answer, transact } from '../../../platform/server.ts'
import { dayOf, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import type { Land } from '../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../fields/data/countedTwice.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import { sameInstant } from '../../../fields/data/endedFields.ts'
import { momentOf } from '../../../fields/data/fieldsOnBlock.ts'
import {
  type Correction,
  correctedTogether,
  fieldDivided,
  fieldEnded,
  fieldsMerged,
  ownCorrected,
} from '../../../fields/data/hangsOnField.ts'
import { landUseOf, mayChooseLandUse } from '../../../fields/data/landUses.ts'
import { borneOut, hectaresWithin, mustHaveLand, storedHectares } from '../../../fields/data/outlineCheck.ts'
import { formerOf, lineageOf } from '../../../fields/data/lineage.ts'
import { mustPassOnSoon } from '../../../fields/data/passedOn.ts'
import { mustBeCutSoon } from '../../../fields/data/stripsPassedOn.ts'
import { measuredByFarmer } from '../../../fields/data/pastLand.ts'
import { mayBeOtherLand } from '../../../fields/data/sizeChange.ts'
import { EagriLandAreas, EagriLandAreasApi, type LandBlock, ListedField } from '../../data/landBlocks.ts'
import { alive } from '../../../fields/data/validity.ts'
import { type FieldOfBlock, fieldsEver, isAllOf, mustFit } from './covering.ts'
import { mustBeUnchanged } from './changedMeanwhile.ts'
import { type ListedRow, outlineTogether, type PlannedRow, planOf } from './listPlan.ts'
import { type PassingLand, passagesOf } from './passages.ts'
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
  return transact(() => {
    const now = new Date()
    const day = momentOf(validIn, now)
    const block = blockOf(code, square)
    const listed = fields.map(asListed)
    if (began?.fields) mustBeUnchanged(landOf(code, square).land_area?.IDDPB, day, began.fields.map(asListed), listed)

    const current = Fields.findFieldsByCodeSquare(code, square, day).fetch()
    const ever = fieldsEver(code, square)
    const rows = asStored(listed, ever, day)
    const ids = new Set(rows.map(({ given }) => given._id))
    const gone = Fields.find(owned(current.map(({ _id }) => _id).filter(id => !ids.has(id)))).fetch()

    const plan = planOf({ rows, gone, ever, day, now, resizedSince })
    let land: ReturnType<Place['land']> | undefined
    const place: Place = {
      day,
      now,
      // of several fields none is all of the block
      whole: rows.length === 1 ? block : undefined,
      land: () => (land ??= besideDrawn(plan.rows, usedAs(current, landOf(code, square)))),
      outlineOf: fields => joinedOutline(fields, current),
    }
    const written = plan.rows.map(row => write(row, plan.at, place))
    correctedTogether(written.flatMap(({ corrected }) => corrected ?? []))
    const former = [...gone, ...written.flatMap(({ former }) => former ?? [])]
    const made = written.flatMap(({ made }) => made ?? [])
    if (made.length) {
      const outlines = made.map(({ polygon }) => polygon)
      mustBeCutSoon(former, outlines)
      if (former.length) mustPassOnSoon(former, made, plan.at)
      replace(former, made, plan.at)
    } else Fields.archiveFields(gone.map(({ _id }) => _id))
    if (block) mustFit(block, ever, fieldsEver(code, square))
    return made.findLast(({ valid_from }) => valid_from <= now)?._id
  })
})

/** Where and when the fields of the list are. */
interface Place {
  day: Date
  now: Date
  /** The block, if the list has one field for all of it. */
  whole: LandBlock | undefined
  /** Record and outline of a new field. */
  land: () => Pick<Field, 'land_area' | 'polygon'>
  /** What fields have together. */
  outlineOf: (fields: readonly Field[]) => Field['polygon']
}

interface Written {
  /** The field that has ended by it. */
  former?: Field
  made?: Field
  corrected?: Correction | undefined
}

/** Carries out what is planned for one row. */
function write(row: PlannedRow, at: Date, place: Place): Written {
  const { given, field, fate, giver, joined } = row
  const values = { ...valuesOf(given, field), last_update: place.now }
  function measured(polygon: Field['polygon'], since?: Date) {
    const size = values.size ?? field?.size
    const own = field && size && measuredByFarmer(field, size, since)
    return { ...own, ...followsIfWhole(place.whole, place.day, { polygon, size }) }
  }

  if (fate === 'begins') {
    const land = row.land ?? { ...place.land(), ...(!place.whole && giver?.polygon && { polygon: giver.polygon }) }
    if (!row.land) mustHaveLand(given.size)
    return { made: insert({ ...land, ...values, ...measured(land.polygon), previous_field_id: giver?._id }) }
  }
  if (field && fate === 'ends') {
    const { _id, user_id: _u, company_id: _c, created: _d, ...kept } = field
    const polygon = (joined && place.outlineOf(joined)) || kept.polygon
    const since = { valid_from: at, previous_field_id: _id }
    return { former: field, made: insert({ ...kept, ...values, ...measured(polygon, at), polygon, ...since }) }
  }
  // whoever only renames a field says nothing of its land, which may be measured and drawn by himself
  const isMeasured = !!values.size && values.size !== field?.size
  const change = { ...sized(values, field), ...(isMeasured && measured(field?.polygon)) }
  Fields.change(ownedAlive(given._id!), { $set: change })
  const corrected = field && isMeasured && change.size ? { field, size: change.size } : undefined
  if (corrected) ownCorrected(corrected)
  const { valid_to } = values
  if (!field || !valid_to || same(field.valid_to, valid_to)) return { corrected }
  if (fate === 'makesWay') return { former: { ...field, valid_to }, corrected }
  fieldEnded({ field, at: valid_to })
  return { corrected }
}

/**
 * Parts of a field have its outline again when they are joined, but for what others of the `current` fields have of it: between their
 * own outlines the cut would stay open.
 */
function joinedOutline(parts: readonly Field[], current: readonly Pick<Field, '_id'>[]): Land | undefined {
  const together = outlineTogether(parts)
  if (!together) return undefined
  const lineage = lineageOf(parts)
  const former = parts.map(({ _id }) => formerOf([_id], lineage))
  const latest = lineage.fields.findLast(({ _id }) => former.every(ids => ids.has(_id)))
  const land = latest && Fields.findOne(owned(latest._id))?.polygon
  if (!land) return together
  const others = current.map(({ _id }) => _id).filter(id => !parts.some(part => part._id === id))
  const besides = Fields.find(owned(others)).map(({ polygon, size }) => (polygon ? [{ polygon, size }] : []))
  const whole = freeLand(land, besides.flat())
  return whole && !mayBeOtherLand(storedHectares(whole), storedHectares(together)) ? whole : together
}

/** Only a field that is all of its block follows the registry. */
function followsIfWhole(block: LandBlock | undefined, day: Date, land: Pick<Field, 'polygon' | 'size'>) {
  const can_update = isAllOf(block, day, land)
  // what it had on a past day is told by the versions of its block from now on, so these must be the latest
  const record = can_update && Number(block?.land_area?.VYMERA) ? block?.land_area : undefined
  return { can_update, ...(record && { parcel: parcelOf(record, block?.land_area_hist) }) }
}

const asListed = (field: unknown): ListedField => ListedField.clean(field, { insert: false, clearing: true })

/** The rows of the list, each with the field that is stored for it. */
function asStored(listed: readonly ListedField[], ever: readonly FieldOfBlock[], day: Date): ListedRow[] {
  const known = takeBack(listed, day)
  const ids = new Set(known.flatMap(({ given }) => given._id ?? []))
  const rows = known.map(row => {
    const _id = row.given._id ?? savedBefore(row.given, ever, ids, day)
    if (!_id) return row
    ids.add(_id)
    return { ...row, given: { ...row.given, _id } }
  })
  const stored = Fields.find(ownedAlive([...ids])).fetch()
  const byId = new Map(stored.map(field => [field._id, field]))
  return rows.map(row => ({ ...row, field: byId.get(row.given._id ?? '') }))
}

/**
 * A field that a colleague has divided or joined meanwhile, and that is wanted all the same, takes the place of what it
 * became: opened again, it would have lost its crop, and stand beside its successors in the seasons since.
 */
function takeBack(listed: readonly ListedField[], day: Date): ListedRow[] {
  const isOver = ({ archived, valid_to }: Field) => !!archived || (!!valid_to && valid_to < day)
  const known = Fields.find(owned(listed.flatMap(({ _id }) => _id ?? []))).fetch()
  const over = new Map(known.filter(isOver).map(field => [field._id, field]))
  return listed.map(given => {
    const { _id = '', ...anew } = given
    const field = over.get(_id)
    if (!field) return { given }
    const { land_area, polygon } = field
    return { given: { ...anew, valid_from: startOfDay(day) }, land: { land_area, polygon } }
  })
}

/**
 * The list may be saved twice, say from another tab: what is new in it then is there already, with its crops. That holds
 * for what begins later too, which the list of the day doesn't have.
 */
function savedBefore(
  { name, size, valid_from }: ListedField,
  ever: readonly FieldOfBlock[],
  listed: ReadonlySet<string>,
  day: Date,
): string | undefined {
  const isSame = (field: FieldOfBlock) =>
    name && field.name === name && field.size === size && (!field.valid_to || field.valid_to >= day)
  const begins = (at: Date) => (valid_from ? dayOf(at) === dayOf(valid_from) : at <= day)
  return ever.find(field => isSame(field) && begins(field.valid_from) && !listed.has(field._id))?._id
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
const sized = <V extends { name?: string | undefined; size?: number | null | undefined }>(
  values: V,
  { polygon, size }: Partial<Pick<Field, 'polygon' | 'size'>> = {},
): V =>
  values.size && values.size !== size ? { ...values, size: hectaresWithin(polygon, values.size, values.name) } : values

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

/**
 * New fields lie where no drawn one does. Only what has taken land from several of these may be anywhere on it, until its border
 * is drawn.
 */
function besideDrawn(rows: readonly PlannedRow[], land: Pick<Field, 'land_area' | 'polygon'>): typeof land {
  const hectaresOf = (some: readonly PlannedRow[]) => some.reduce((sum, { given }) => sum + (given.size ?? 0), 0)
  const made = rows.filter(({ fate, giver }) => fate === 'begins' && !giver)
  const kept = rows.flatMap(({ field, fate }) =>
    field?.polygon && fate === 'stays' && !field.valid_to ? { polygon: field.polygon, size: field.size } : [],
  )
  const polygon = land.polygon && freeLand(land.polygon, kept)
  return polygon && hectaresOf(made) <= storedHectares(polygon) * (1 + borneOut) ? { ...land, polygon } : land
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

/**
 * Passes on what hangs on the former fields, and ends them. A piece between two steps is stored as a field for that instant, so
 * that crops and works can hang on it.
 */
function replace(former: readonly Field[], made: readonly Field[], at: Date): void {
  const pieces = new Map<PassingLand, Field>()
  function fieldOf(land: Field | PassingLand): Field {
    if ('_id' in land) return land
    const field = pieces.get(land) ?? insert({ ...land, ...forAnInstant(at) })
    pieces.set(land, field)
    return field
  }
  for (const { from, to } of passagesOf(former, made)) passOn(from.map(fieldOf), to.map(fieldOf), at)

  Fields.archiveFields([...pieces.values()].map(({ _id }) => _id))
  for (const { _id, valid_from, valid_to } of former)
    if (valid_from >= at) Fields.archiveFields([_id])
    else if (!valid_to || valid_to >= at) Fields.updateValidTo(currentCaller().userId, _id, new Date(at.getTime() - 1))
}

const forAnInstant = (at: Date) => ({ valid_from: at, valid_to: at, can_update: false, last_update: new Date() })

/** One step: a field ends, is divided, or becomes one with others. */
function passOn(from: readonly Field[], to: readonly Field[], at: Date): void {
  const [[field], [made]] = [from, to]
  if (!field) return
  if (!made) fieldEnded({ field, at })
  else if (from.length === 1) {
    Fields.update(owned(to.map(part => part._id)), { $set: { previous_field_id: field._id } }, { multi: true })
    fieldDivided({ field, parts: to, at })
  } else {
    // of several that became one, none is the former one
    Fields.update(made._id, { $unset: { previous_field_id: true } })
    fieldsMerged({ fields: from, made, at })
  }
}
