import { addDays, type Day, dayOf, endOfDay, startOfDay } from '../../../../core/data/dates.ts'
import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../../fields/data/countedTwice.ts'
import { onField } from '../../../../fields/data/cropRecords.ts'
import { harvestYear } from '../../../../fields/data/cropReports.ts'
import { type FieldCrop, FieldCrops } from '../../../../fields/data/fieldCrops.ts'
import { successorsOf } from '../../../../fields/data/endedFields.ts'
import { type Field, Fields } from '../../../../fields/data/fields.ts'
import { fieldDivided } from '../../../../fields/data/hangsOnField.ts'
import { storedHectares } from '../../../../fields/data/outlineCheck.ts'
import { areTwoFirms } from '../../../../fields/data/pastLand.ts'
import { alive, overlapping } from '../../../../fields/data/validity.ts'
import type { LandArea } from '../../../../fields/data/schemas/fields.ts'
import { matcher, owned, ownedWhere } from '../../../../platform/data.ts'
import {
  grownOver,
  isSameLand,
  isWithin,
  landUnder,
  type LandOfBlock,
  onBlocks,
  type OwnBlocks,
  ownBlocks,
  reaches,
  tomorrow,
} from '../../landBlocks/landUnder.ts'
import { declarationOf } from './declaredCrops.ts'
import { freeOnBlocks, wantsNoFields } from './landInNoField.ts'
import { lastDayBefore } from './lostBlocks.ts'
import { calledAfter, fieldOnPart, measuredAs, outlinesOf } from './partOfBlock.ts'
import { isLately, isSameChange, moveWork, ownLand } from './whoseLand.ts'

// Fields that have ended because their blocks were divided: the fields on their land since go on from them, with what
// grows there and what was done for it.

/** Of land that was given up for longer nobody asks what grew there. */
const MOST_DAYS_BETWEEN = 366
/** Parts that were made in a list have fewer hectares than their outline, which is that of the whole. */
const LEAST_SHARE_OF_OUTLINE = 0.9

const ended = {
  ...ownLand,
  'land_area.IDDPB': { $ne: null },
  valid_to: { $ne: null },
}

/** Fields that the farmer has ended himself. Fields made `since` then came with this update. */
export function* goOnFromEnded(blocks: OwnBlocks, since: Date): Generator<() => void> {
  // small ones first, as the fields on new blocks would seem to go on from the large one beside them
  for (const { _id } of Fields.find(ownedWhere(ended), { fields: { _id: 1 }, sort: { size: 1 } }).fetch())
    yield () => {
      const field = Fields.findOne({ ...ended, _id })
      if (field && isWaiting(field, blocks)) goOnFrom(field, blocks, since)
    }
}

/**
 * Whether nothing goes on yet from a field that has ended, though the registry has its land on other blocks now. What is on
 * its own block still he has given up, and who has made something of the land since has said what becomes of it. What has
 * `moved` to another block is on its own one no more, though that may have yet to be loaded.
 */
function isWaiting(field: Readonly<Field>, blocks: OwnBlocks, moved?: Land): boolean {
  const { polygon, land_area } = field
  const there = polygon ? onBlocks(polygon, blocks) : []
  const [own] = there.filter(({ record }) => record.IDDPB === land_area!.IDDPB)
  const kept = own && freeLand(own.polygon, outlinesOf([{ polygon: moved }]))
  if (there.length === (own ? 1 : 0) || (kept && isWithin(polygon!, kept))) return false
  return !successorsOf(field).length
}

/** The ended fields over whose land another one would grow before it has been passed on. */
export function waitingUnder(before: Land, outline: Land, registered: ReadonlySet<string>): Readonly<Field>[] {
  const gone = grownOver(before, outline, Fields.find(ownedWhere(ended)).frozen())
  const blocks: OwnBlocks = gone.length ? ownBlocks(registered) : new Map()
  return gone.filter(field => isWaiting(field, blocks, outline) && freeSince(field, field.valid_to!, blocks))
}

/** When an ended field's land is on the blocks of today, whose own fields don't reach there. */
function freeSince(field: Readonly<Field>, end: Date, blocks: OwnBlocks): Date | undefined {
  if (end >= tomorrow()) return undefined
  const until = lastDayBefore(field, blocks)
  const at = new Date(Math.max(end.getTime(), until ? endOfDay(until).getTime() : 0) + 1)
  return at <= addDays(end, MOST_DAYS_BETWEEN) ? at : undefined
}

/** What of an ended field nobody would have; who wants no new fields leaves it so. */
const restOf = (land: Land, at: Date, blocks: OwnBlocks): LandOfBlock[] =>
  freeOnBlocks(land, at, blocks).filter(({ record }) => !wantsNoFields(record))

/** The first fields on its land after it go on from a field that has ended. */
function goOnFrom(field: Field, blocks: OwnBlocks, since: Date): void {
  const next = firstAfter(field, blocks)
  if (!next) return
  const { land, at } = next
  makeWay(land, since)
  const rest = restOf(land, at, blocks).map(({ record, polygon }) => fieldOnPart(polygon, record, at))
  const parts = [...next.parts, ...rest.map(part => Fields.findOne(Fields.insert(part))!)]
  if (!parts.length) return
  const grown = twinsOn(parts, field, at)
  // who has sown something there since has said what becomes of the land; only what was done before is new to it
  const sown = new Set(grown.flatMap(crop => (crop.eagri_crop_record ? [] : crop.land_area_id)))
  for (const part of parts) {
    const named = calledAfter(field, part, parts)
    // a block that was divided more than once, or measured since, is younger than the farm's work on its land
    const goesOn = sown.has(part._id) ? {} : { valid_from: at, ...named }
    Fields.update(part._id, { $set: { previous_field_id: field._id, ...goesOn } })
  }
  if (sown.size === parts.length) return
  const declared = grown.filter(({ land_area_id }) => !sown.has(land_area_id))
  const growing = growingOn(field, at)
  const otherwise = declared.filter(crop => isOtherwise(crop, growing, at))
  // the rest is the same that the parts get from the whole
  const twins = declared.filter(crop => !otherwise.includes(crop)).map(({ _id }) => _id)
  FieldCrops.update({ _id: { $in: twins } }, { $set: { archived: new Date() } }, { multi: true })
  const unsown = parts.filter(({ _id }) => !sown.has(_id))
  leaveOver(field, growing, unsown, at)
  const kept = FieldCrops.find({ ...alive, parent_id: null, land_area_id: { $in: [...sown] } }).fetch()
  const division = { field, parts, at }
  fieldDivided(division)
  // each firm of the farm keeps books of its own land
  if (parts.some(part => isPassedOn(field, part.land_area, dayOf(at)))) moveWork(division)
  replaceWith([...kept, ...otherwise], at)
}

/** What the farmer has removed, or ended before its time, is declared for the parts too, and doesn't grow there again. */
function leaveOver(field: Field, growing: readonly FieldCrop[], parts: readonly Field[], at: Date): void {
  const archived = new Date()
  const ofRegistry = { land_area_id: field._id, eagri_crop_record: { $ne: null } }
  const isOver = { $or: [{ archived: { $ne: null } }, { valid_to: { $lt: at } }] }
  for (const { _id, ...crop } of FieldCrops.find({ ...ofRegistry, ...isOver }).fetch()) {
    const { crop: code, from, to } = declarationOf(crop)!
    const declared = { 'eagri_crop_record.crop': code, 'eagri_crop_record.from': from }
    if ((to && to < at) || growing.some(matcher(declared))) continue
    for (const { _id: land_area_id } of parts) {
      FieldCrops.update({ ...declared, land_area_id }, { $set: { archived } }, { multi: true })
      // remembered as removed, it isn't added with the next update either
      FieldCrops.insert({ ...crop, land_area_id, archived })
    }
  }
}

/**
 * Whether the registry has declared something else for a part than for the whole: a meadow is divided as some of it is ploughed
 * up. What the farmer has entered for the whole himself holds.
 */
function isOtherwise({ crop_id, valid_from, valid_to }: FieldCrop, growing: readonly FieldCrop[], at: Date): boolean {
  const there = growing.filter(matcher(overlapping(valid_from > at ? valid_from : at, valid_to)))
  return there.every(crop => crop.eagri_crop_record?.crop === crop.crop_id && crop.crop_id !== crop_id)
}

/** What grows on a part by itself has taken the place of what came there from the whole, but for earlier harvests. */
function replaceWith(sown: readonly FieldCrop[], at: Date): void {
  const ids = sown.map(({ _id }) => _id)
  for (const crop of sown) {
    const { land_area_id, valid_from, valid_to } = crop
    const there = { ...alive, parent_id: null, land_area_id, _id: { $nin: ids }, ...overlapping(valid_from, valid_to) }
    for (const before of FieldCrops.find(there).fetch()) {
      const isHarvested = harvestYear(before, at) < harvestYear(crop, at)
      const end = new Date(Math.max(valid_from.getTime() - 1, before.valid_from.getTime()))
      const over = isHarvested ? { valid_to: end } : { archived: new Date() }
      FieldCrops.update({ $or: [{ _id: before._id }, { parent_id: before._id }] }, { $set: over }, { multi: true })
    }
  }
}

/** What a field would pass on, be it by its group. */
const growingOn = ({ _id }: Field, at: Date): FieldCrop[] =>
  FieldCrops.find({ ...alive, parent_id: null, $and: [onField(_id, undefined), overlapping(at)] }).fetch()

/** Crops that the parts have by now at the time of those that the whole would pass on. */
function twinsOn(parts: readonly Field[], field: Field, at: Date): FieldCrop[] {
  const there = { ...alive, parent_id: null, land_area_id: { $in: parts.map(part => part._id) } }
  return growingOn(field, at).flatMap(crop =>
    FieldCrops.find({ ...there, ...overlapping(crop.valid_from, crop.valid_to) }).fetch(),
  )
}

/** There may be none yet, if its land has been free since. */
function firstAfter(field: Field, blocks: OwnBlocks): { land: Land; at: Date; parts: Field[] } | undefined {
  const { polygon: land, size = 0, valid_to: end } = field
  // which part of the outline was whose, nobody knows
  if (!land || !end || size < LEAST_SHARE_OF_OUTLINE * storedHectares(land)) return undefined
  const later = Fields.find(ownedWhere({ ...alive, valid_from: { $gte: end } }), { sort: { valid_from: 1 } })
    .frozen()
    .filter(({ polygon }) => polygon && isWithin(polygon, land))
  const at = later[0]?.valid_from ?? freeSince(field, end, blocks)
  if (!at || at > addDays(end, MOST_DAYS_BETWEEN)) return undefined
  // those after other fields go on from these
  const parts = later.filter(({ previous_field_id, land_area, polygon }) => {
    const iddpb = land_area?.IDDPB ?? ''
    if (previous_field_id || !blocks.has(iddpb)) return false
    return landUnder(polygon!, { iddpb, customer: false, since: at }).free <= at
  })
  return later.length && Number(parts[0]?.valid_from) !== Number(at) ? undefined : { land, at, parts }
}

/**
 * A field that the farmer has ended as he lost its land has its name and its past again as the new one that has all of that.
 * What grows there others may have sown. Who has had several there decides himself what becomes of them.
 */
export function goOnAsBefore(before: readonly Readonly<Field>[], made: Field): void {
  const hasEnded = ({ archived, valid_to, polygon }: Readonly<Field>) =>
    !archived && valid_to && polygon && reaches(polygon, made.polygon!)
  const known = before.filter(hasEnded)
  // one whose land had come back already, and that he archived as it was lost again, names the one that has ended
  const former = () => Fields.find(owned(before.flatMap(field => field.previous_field_id ?? []))).frozen()
  const [same, ...others] = known.length ? known : former().filter(hasEnded)
  if (!same || others.length || !isSameLand(same.polygon!, made.polygon!)) return
  const { name, name_na } = same
  Fields.update(made._id, { $set: { previous_field_id: same._id, ...(name && { name, name_na }) } })
}

/** Fields that updates have made, and that nothing is known of before. */
const madeSince = (since: Date) => ({
  ...ownLand,
  created: { $gte: since },
  can_update: true,
  previous_field_id: null,
  ...overlapping(tomorrow()),
})

/** A new field on a block that has come together from several fields has only what is in none of these. */
function makeWay(land: Land, since: Date): void {
  for (const { _id, polygon, land_area } of Fields.find(ownedWhere(madeSince(since))).fetch()) {
    if (!polygon || isWithin(polygon, land) || !reaches(land, polygon)) continue
    const others = Fields.find(ownedWhere({ ...ownLand, _id: { $ne: _id }, ...overlapping(tomorrow()) })).frozen()
    const left = freeLand(polygon, outlinesOf([{ polygon: land }, ...others]))
    if (left && reaches(polygon, left)) Fields.update(_id, { $set: measuredAs(left, land_area!) })
    else Fields.archiveFields([_id])
  }
}

/** Fields whose blocks have given land away, which may be on another one that has yet to be loaded. */
export const givers = { ...ownLand, whole: { $ne: null } }

/**
 * Whether land of a field is another firm's since a day. What the registry says of a time when it had the field as a whole is
 * news today.
 */
const isPassedOn = ({ land_area, parcel }: Readonly<Field>, { UZIVATEL }: LandArea = {}, since?: Day | null): boolean =>
  areTwoFirms(land_area?.UZIVATEL, UZIVATEL) && dayOf(since) > dayOf(parcel?.PARCELAVERZE?.at(-1)?.PARCELAVERZEOD)

/** Whether a block may have what a field has lost. */
const mayHaveGot = (field: Readonly<Field>, { PLATNOSTOD }: LandArea = {}): boolean =>
  isLately(field.last_update) || isSameChange(field, PLATNOSTOD)

/** As they were, those whose land may have come to a block. */
export const wholesFor = (record: LandArea): Field[] =>
  Fields.find(ownedWhere({ ...givers, 'land_area.IDDPB': { $ne: record.IDDPB }, ...overlapping(tomorrow()) }))
    .fetch()
    .filter(field => mayHaveGot(field, record))
    .map(field => ({ ...field, ...field.whole }))

/**
 * A block was divided, and the part that has kept its number the field too: the whole is a field of the past, and that part
 * goes on from it as the others do.
 */
export function* goOnFromWholes(blocks: OwnBlocks): Generator<() => void> {
  const waiting = { ...givers, ...overlapping(tomorrow()) }
  for (const { _id } of Fields.find(ownedWhere(waiting), { fields: { _id: 1 } }).fetch())
    yield () => {
      const field = Fields.findOne({ ...waiting, _id })
      if (field) goOnFromWhole(field, blocks)
    }
}

function goOnFromWhole(field: Field, blocks: OwnBlocks): void {
  const { _id, created: _c, previous_field_id: _p, whole, ...part } = field
  const land = whole!.polygon!
  // what was there before has a past of its own, though it may have got a strip of this land
  const since = part.last_update ?? part.valid_from
  const others = Fields.find(ownedWhere({ ...madeSince(since), _id: { $ne: _id } }), { sort: { valid_from: 1 } })
    .fetch()
    .filter(({ polygon, land_area }) => polygon && mayHaveGot(field, land_area) && reaches(land, polygon))
  const now = new Date()
  // until a field that goes on tomorrow has begun, its land is still in the one before it
  const free = new Date(Math.max(+now, +part.valid_from))
  const rest = others.length ? [] : restOf(land, free, blocks).filter(({ record }) => mayHaveGot(field, record))
  if (!others.length && !rest.length) return
  // what another firm has got it has had since the registry says so, whichever of the two was loaded first
  const passed = rest.find(({ record }) => isPassedOn({ ...field, ...whole }, record, record.PLATNOSTOD))
  const began = others[0]?.valid_from ?? (passed && startOfDay(passed.record.PLATNOSTOD!))
  // the other block may be older than what it has got of this one
  const given = startOfDay(part.land_area?.PLATNOSTOD ?? part.valid_from)
  const changed = began && began > part.valid_from ? Math.max(+began, +given) : +now
  const at = new Date(Math.max(changed, +part.valid_from))
  // what was to begin tomorrow, after a field that ends today, has never been there as a whole
  const over = at > part.valid_from ? { valid_to: new Date(at.getTime() - 1) } : { valid_to: at, archived: now }
  for (const other of others) if (other.valid_from < at) Fields.update(other._id, { $set: { valid_from: at } })
  const land_area_id = Fields.insert({ ...part, valid_from: at })
  // what the registry has declared by now is for this part alone
  const declared = { land_area_id: _id, created: { $gte: part.last_update } }
  FieldCrops.update(ownedWhere(declared), { $set: { land_area_id } }, { multi: true })
  Fields.update(_id, { $set: { ...whole, ...over }, $unset: { whole: true } })
  goOnFrom(Fields.findOne(_id)!, blocks, since)
}
