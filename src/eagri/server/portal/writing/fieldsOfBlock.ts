import { startOfDay } from '../../../../core/data/dates.ts'
import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../../fields/data/countedTwice.ts'
import { type Field, Fields } from '../../../../fields/data/fields.ts'
import { leavingBlock } from '../../../../fields/data/pastLand.ts'
import { alive, overlapping } from '../../../../fields/data/validity.ts'
import { ownedWhere, same, t } from '../../../../platform/data.ts'
import { EagriLandAreas } from '../../../data/landBlocks.ts'
import { fieldsEver, tooMuchOn } from '../../landBlocks/covering.ts'
import {
  DRAWN_STRIP_SHARE,
  followsBlock,
  isSameLand,
  isWithin,
  landUnder,
  onBlocks,
  type OwnBlocks,
  ownBlocks,
  reaches,
  tomorrow,
} from '../../landBlocks/landUnder.ts'
import type { Choices } from '../writing.ts'
import { hectaresOf, type MeasuredBlock } from './blockRecord.ts'
import { goOnAsBefore } from './goingOn.ts'
import { endedOn, redrawnOn, wantsNoFields } from './landInNoField.ts'
import { measurePart, measureWhole, namesOf } from './measuring.ts'
import { calledAs, measuredAs, outlinesOf, parcelOf, partOf } from './partOfBlock.ts'
import { landOf, ownLand } from './whoseLand.ts'

// Which fields are on a block: those that it has, those whose land has come to it, or a new one.

interface FieldsOnBlock {
  /** The one that the block is worked as. */
  field?: Field | undefined
  /** Those on its land, if there are several: what is declared for the block grows on each. */
  parts?: readonly Field[]
  /** What has happened to the block's fields, in the words of the log. */
  change: string
  /** Fields that have this land already, or stand on the block without it. */
  taken?: readonly Readonly<Partial<Field>>[]
  /** The farm hadn't the field before. */
  isMade?: boolean
}

const linkedTo = (fields: readonly Readonly<Field>[]) => t('eagri.update.log.linked', { field: namesOf(fields) })

/** Puts the farm's fields that have its land on the block, or makes one, and measures those that follow it. */
export function writeFields(block: MeasuredBlock, choices: Choices): FieldsOnBlock {
  const { record, versions } = block
  const isTold = tellFields(block)
  const again = goOnAgain(block)
  const moved = takeOver(block, choices.registered)
  const linked = [...again, ...moved]
  tellUser(block)
  const change = linked.length ? linkedTo(linked) : isTold ? t('eagri.update.log.changedField') : ''

  const listed = Fields.findFieldsByIddpb(record.IDDPB!, tomorrow()).fetch()
  const [field, ...others] = listed.map(({ _id }) => Fields.findOne(_id)!)
  if (!field) return fieldOfItsOwn(block, choices)
  if (others.length) return partsOfBlock([field, ...others], block, choices, change)
  if (!field.can_update) return { field, change }
  if (isPart(moved.find(({ _id }) => _id === field._id) ?? field) || isElsewhere(field, block))
    return { field, ...partsOfBlock([field], block, choices, change) }
  // what the block was before it got the field says nothing of that
  const parcel = parcelOf(record, versions?.slice(moved.length ? -1 : 0))
  return { field, change, ...measureWhole(field, block, parcel, choices) }
}

/** Whether a field had less than all of its block when the registry measured that last. What was drawn since may grow again. */
function isPart({ parcel, size, land_area = {} }: Readonly<Field>): boolean {
  const last = parcel?.PARCELAVERZE?.at(-1)
  const measured = Number(last?.registered ?? last?.VYMERA ?? size)
  return measured < hectaresOf(land_area) * (1 - DRAWN_STRIP_SHARE)
}

/** More of a piece of land than a strip is not in another one. */
function reachesOut(land: Land, other: Land): boolean {
  const beyond = freeLand(land, [{ polygon: other }])
  return !!beyond && reaches(land, beyond)
}

/** What a block has got in place of land that it has given away is no part of what grows on its field. */
const isElsewhere = ({ polygon: land }: Field, { polygon }: MeasuredBlock): boolean =>
  !!land && reachesOut(land, polygon) && reachesOut(polygon, land)

/**
 * Somebody asks for this land by name: what he had archived of it comes back, if it was whose he says. What has taken the
 * place of an archived field since would then count twice, so the last ones go first, as far as the block has land for them.
 */
export function takeAgain({ record, polygon }: MeasuredBlock): void {
  const { IDDPB: iddpb = '', ZKOD = '', CTVEREC = '', customer } = record
  const archived = Fields.find(
    ownedWhere({ 'land_area.IDDPB': iddpb, ...landOf(record), archived: { $ne: null } }),
  ).fetch()
  if (!archived.length) return
  const block = EagriLandAreas.findEagriLandAreaByIDDPB(iddpb)!
  const latest = archived.sort((one, other) => +other.archived! - +one.archived! || +other.valid_from - +one.valid_from)
  for (const field of latest) {
    const before = fieldsEver(ZKOD, CTVEREC)
    if (tooMuchOn(block, before, [...before, field])) continue
    const isOver = !!field.valid_to && field.valid_to < new Date()
    const asked = { iddpb, customer: !!customer, since: new Date() }
    if (!isOver && landUnder(field.polygon ?? polygon, asked).taken.length) continue
    Fields.update(field._id, { $unset: { archived: true } })
  }
}

/** Fields that came from a file know the codes of their block alone; what records and reports ask of it comes with the block. */
function tellFields({ record }: MeasuredBlock): boolean {
  if (record.customer) return false
  const bare = { ...alive, 'land_area.IDDPB': record.IDDPB, 'land_area.VYMERA': null, 'land_area.customer': null }
  return Fields.update(ownedWhere(bare), { $set: { land_area: record } }, { multi: true }) > 0
}

/** What was drawn by hand keeps its outline and hectares, but whose it is the registry says, as of any other land. */
function tellUser({ record, sinceBefore: PLATNOSTOD }: MeasuredBlock): void {
  const { IDDPB = '', UZIVATEL, customer } = record
  if (!UZIVATEL || customer) return
  const drawn = { ...ownLand, 'land_area.IDDPB': IDDPB, can_update: { $ne: true }, ...overlapping(tomorrow()) }
  for (const { _id, land_area, former_users } of Fields.find(ownedWhere(drawn)).frozen())
    if (land_area?.UZIVATEL && !same(land_area.UZIVATEL, UZIVATEL)) {
      // its own record is as old as the field
      const known = { ...land_area, ...(PLATNOSTOD && { PLATNOSTOD }) }
      const { former_users: users } = leavingBlock({ land_area: known, former_users }, record)
      Fields.update(_id, { $set: { 'land_area.UZIVATEL': UZIVATEL, ...(users && { former_users: users }) } })
    }
}

/**
 * Fields whose own block the registry has divided, joined or renamed are on the one that has their land now. A block that is
 * left with its number may have had fields on what is another one since.
 */
function takeOver({ record, polygon }: MeasuredBlock, registered: Choices['registered']): Readonly<Field>[] {
  if (!registered || record.customer) return []
  const staying = Fields.findFieldByIDDPB(record.IDDPB!) ? registered : [record.IDDPB!]
  const moving = { ...ownLand, 'land_area.IDDPB': { $nin: [...staying, null] }, ...overlapping(tomorrow()) }
  const others = Fields.find(ownedWhere(moving)).frozen()
  const here = others.filter(field => field.polygon && isWithin(field.polygon, polygon))
  return here.filter(field => Fields.update(field._id, { $set: { land_area: record, ...leavingBlock(field, record) } }))
}

/** A block without fields is linked to the one that has its land already, or gets a new one, if the farmer wants it. */
function fieldOfItsOwn(block: MeasuredBlock, choices: Choices): FieldsOnBlock {
  const { record, versions, polygon } = block
  const ofBlock = { 'land_area.IDDPB': record.IDDPB! }
  if (Fields.findOne(ownedWhere({ ...alive, ...ofBlock, valid_from: { $gt: new Date() } }))) return { change: '' }
  const last = Fields.findFieldByIDDPB(record.IDDPB!)
  // that it was a customer's, or is one's since, is another matter
  const own = last && !last.land_area?.customer === !record.customer ? last : undefined
  // he has ended or archived them himself
  if (own && !isBackSince(block, own)) return { change: t('eagri.update.log.fieldGone') }
  if (wantsNoFields(record)) return { change: '' }

  const began = own ? beganOn(block) : startOfDay(versions?.[0]?.PLATNOSTOD ?? record.PLATNOSTOD ?? '2004-05-01')
  const since = new Date(Math.max(+began, last?.valid_to ? +last.valid_to + 1 : 0))
  const asked = { iddpb: record.IDDPB!, customer: !!record.customer, since }
  const { taken, beside, free } = landUnder(polygon, asked)
  if (link(block, taken)) return { ...writeFields(block, choices), change: linkedTo(taken) }
  if (taken.length) return { change: t('eagri.update.log.landTaken', { fields: namesOf(taken) }), taken }
  const { created } = EagriLandAreas.findEagriLandAreaByIDDPB(record.IDDPB!)!
  const redrawn = block.isLeasedAnew ? [] : redrawnOn(polygon, created)
  // what others have there stays theirs, and what they give up goes on from them
  const left = freeLand(polygon, outlinesOf([...beside, ...redrawn]))
  if (!left || (redrawn.length && !reaches(polygon, left))) return { change: '' }
  const before = own ? endedOn(record) : []
  const made = makeField(block, left, free)
  goOnAsBefore(before, made)
  return { field: Fields.findOne(made._id)!, change: t('eagri.update.log.newField'), isMade: true }
}

const beganOn = ({ since }: MeasuredBlock): Date => startOfDay(since ?? new Date())

/**
 * Whether the register has given the farm the land of a field after that was ended or archived. Once it was off the list, its
 * return is news even if it is said to have been the farm's all the time; only what he had archived before stays so.
 */
const isBackSince = (block: MeasuredBlock, { valid_to, archived }: Field): boolean =>
  !!block.isLeasedAnew &&
  ((!!block.lost && (!archived || isArchivedSince(block.lost, block))) || beganOn(block) > (valid_to ?? archived!))

/** Parts that he had archived before, as a division was a mistake, may be younger than the field. */
const isArchivedSince = (lost: Date, { record }: MeasuredBlock): boolean =>
  !!Fields.findOne(ownedWhere({ 'land_area.IDDPB': record.IDDPB!, ...landOf(record), archived: { $gte: lost } }))

/**
 * Fields that the farmer has ended because their block was lost go on if the register says now that he had it all the time,
 * be it with another of his firms.
 */
function goOnAgain(block: MeasuredBlock): Readonly<Field>[] {
  const { record, lost } = block
  if (!lost) return []
  const since = new Date(Math.max(+startOfDay(lost), +beganOn(block)))
  return endedOn(record)
    .filter(({ land_area, valid_to, archived }) => land_area?.IDDPB && !archived && valid_to! >= since)
    .filter(({ _id }) => Fields.update(_id, { $unset: { valid_to: true } }))
}

/** Two figures for the hectares of the same land differ by less. */
const LEAST_SHARE_OF_HECTARES = 0.9

/** The farm has this land already, drawn by hand or left over from another block. Its outline and hectares stay. */
function link({ record, polygon }: MeasuredBlock, taken: readonly Readonly<Field>[]): boolean {
  const [field, ...others] = taken
  if (!field?.polygon || others.length || !isSameLand(field.polygon, polygon)) return false
  if (!field.land_area?.customer !== !record.customer) return false
  const [had, has] = [field.size ?? 0, hectaresOf(record)]
  const isWhole = Math.min(had, has) > LEAST_SHARE_OF_HECTARES * Math.max(had, has)
  return isWhole && !field.land_area?.IDDPB && Fields.update(field._id, { $set: { land_area: record } }) > 0
}

function makeField({ record, versions, name, polygon }: MeasuredBlock, left: Land, valid_from: Date): Field {
  const whole = { polygon, size: hectaresOf(record), parcel: parcelOf(record, versions) }
  const land = { land_area: record, ...(left === polygon ? whole : measuredAs(left, record)) }
  const made = { ...calledAs(record, name), ...land, can_update: true, valid_from, last_update: new Date() }
  return Fields.findOne(Fields.insert(made))!
}

/** Of several fields on a block each has a part of it, unless its land has gone to another block. */
function partsOfBlock(
  fields: readonly Field[],
  block: MeasuredBlock,
  choices: Choices,
  unchanged: string,
): FieldsOnBlock {
  const { record, polygon } = block
  const taken = fields.filter(field => followsBlock(field) && field.polygon && !reaches(field.polygon, polygon))
  const blocks: OwnBlocks = taken.length ? ownBlocks(choices.registered ?? []) : new Map()
  // once these are on the block that has their land, the field that stays may have all of this one
  if (taken.filter(field => putOnBlock(field, blocks)).length) return writeFields(block, choices)
  const changes = fields.flatMap(field => measurePart(field, record) ?? [])
  const parts = fields.filter(field => !field.polygon || reaches(field.polygon, polygon))
  return { change: changes[0] ?? unchanged, taken, parts }
}

/** Whether the field's land was on another block than the one that it named. */
function putOnBlock(field: Readonly<Field>, blocks: OwnBlocks): boolean {
  const { _id, polygon, land_area } = field
  const named = blocks.get(land_area?.IDDPB ?? '')
  if (!named || !polygon || same(named.polygon, polygon)) return false
  const [block, ...others] = onBlocks(polygon, blocks)
  if (!block || others.length || block.record === named.record) return false
  const { record } = block
  const part = followsBlock(field) ? partOf(field, block.polygon, record) : { land_area: record }
  return Fields.update(_id, { $set: { ...part, ...leavingBlock(field, record) } }) > 0
}

/** Each field is on the block that has its land, now that all blocks are as the registry has them. */
export function* putOnBlocks(blocks: OwnBlocks): Generator<() => void> {
  const own = ownedWhere({ ...ownLand, 'land_area.IDDPB': { $ne: null }, ...overlapping(tomorrow()) })
  for (const { _id } of Fields.find(own, { fields: { _id: 1 } }).fetch())
    yield () => void putOnBlock(Fields.findOne(_id)!, blocks)
}
