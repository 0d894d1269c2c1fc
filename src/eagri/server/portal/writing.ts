import { AppLogsModel } from '../../data/portal/appLogs.ts'
import { currentCaller, latinise, matcher, ownedWhere, same, type Selector, t } from '../../../platform/data.ts'
import { addDays, type Day, dayOf, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { onField } from '../../../fields/data/cropRecords.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import { EagriLandAreas } from '../../data/landBlocks.ts'
import { union } from '../../../core/data/geometry/clip.ts'
import { oturf, partsOf, Tangled } from '../../../core/data/geometry/index.ts'
import type { Land } from '../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../fields/data/countedTwice.ts'
import { fieldCorrected, fieldDivided } from '../../../fields/data/hangsOnField.ts'
import { soundOutline, storedHectares } from '../../../fields/data/outlineCheck.ts'
import { EagriCrops } from '../../data/codeLists/index.ts'
import type { LandArea, Parcel } from '../../../fields/data/schemas/fields.ts'
import { boxed, sharedLand } from '../../../fields/data/sharedLand.ts'
import { MEASURED } from '../../../fields/data/sizeChange.ts'
import { alive, overlapping } from '../../../fields/data/validity.ts'
import type { FieldLeft } from '../../data/portal/leftOut.ts'
import { fieldsEver, tooMuchOn } from '../landBlocks/covering.ts'
import {
  followsBlock,
  besides,
  DRAWN_STRIP,
  grownOver,
  hadBefore,
  isSameLand,
  isWithin,
  type LandOfBlock,
  landUnder,
  onBlocks,
  type OwnBlocks,
  ownBlocks,
  reaches,
  tomorrow,
} from '../landBlocks/landUnder.ts'
import { outlineIn } from '../landBlocks/outlines.ts'
import { withKnown, withPast, withVersions } from './knownBefore.ts'
import { calledAfter, measuredAs, outlinesOf, parcelOf, partOf } from './partOfBlock.ts'
import type { DeclaredCrop, PortalBlock } from './portal.ts'
import { changeHands, landOf } from './whoseLand.ts'

export interface Choices {
  /** Leaves the farm's fields as they are, and with them their crops. */
  avoidSyncFields?: boolean | undefined
  avoidSyncCrops?: boolean | undefined
  /** Somebody asks for this land by name: what he had archived of it comes back, and it is whose he says. */
  asked?: boolean | undefined
  /** All blocks that the farm has in the registry now; a field on another one has lost its block. */
  registered?: ReadonlySet<string> | undefined
  /** Fields whose blocks have given land away by now. */
  wholes?: readonly WholeField[] | undefined
}

const sizeOf = (record: LandArea) => Number(record.VYMERA) || 0

/**
 * The registry may give a block another id with each change, and another code too. The place stays known by its square and
 * code, or by its land: all that the farm has there, fields of the past too, follows the new id.
 */
export function followNewId(
  { IDDPB, ZKOD, CTVEREC }: LandArea,
  outline?: Land,
  registered?: ReadonlySet<string>,
): void {
  const isKnown = () => !!EagriLandAreas.findEagriLandAreaByIDDPB(IDDPB!)
  if (!IDDPB || !ZKOD || !CTVEREC || isKnown()) return
  const codes = { 'land_area.IDDPB': IDDPB, 'land_area.ZKOD': ZKOD, 'land_area.CTVEREC': CTVEREC }
  function follow(there: Selector): void {
    EagriLandAreas.update(ownedWhere(there), { $set: codes }, { multi: true })
    Fields.update(ownedWhere(there), { $set: codes }, { multi: true })
  }
  follow({ 'land_area.ZKOD': ZKOD, 'land_area.CTVEREC': CTVEREC, 'land_area.IDDPB': { $ne: null } })
  if (!outline || isKnown()) return
  const gone = { ...alive, 'land_area.IDDPB': { $nin: [...(registered ?? []), null] } }
  const former = EagriLandAreas.find(ownedWhere(gone))
    .frozen()
    .find(({ polygon }) => polygon && isSameLand(polygon, outline))
  if (former) follow({ 'land_area.IDDPB': former.land_area!.IDDPB! })
}

/** A field as it was before its block gave land away. */
export type WholeField = Pick<Field, '_id' | 'name' | 'size' | 'polygon' | 'parcel'>

interface WrittenBlock {
  /** A field of another block has the land, which may be smaller once that block has been written too. */
  mayBeFreed: boolean
  /** The block is new, and has no field of its own, as the farm has its land in others. */
  isKept: boolean
  /** Its field is new, and so is the land: no field that has ended had it. */
  isAdded: boolean
  /** The new field, if the farm has some of its land in others too. */
  shared?: string | undefined
  /** Land that no block of the farm had before, beside the fields that the block has already. */
  leased?: Land | undefined
  /** Its fields that have given land away. */
  wholes?: readonly WholeField[] | undefined
}

/** Brings the farm's copy of a block, its field and its crops to what the registry says. What is so already stays. */
export function writeBlock(given: PortalBlock, choices: Choices = {}): WrittenBlock {
  const { avoidSyncFields, avoidSyncCrops, asked, registered } = choices
  const { IDDPB } = given.record
  const outline = outlineIn(given.record)
  if (!IDDPB || !outline) throw new Error(t('eagri.update.log.noOutline'))
  // half a record would leave the field without its hectares
  if (!sizeOf(given.record)) throw new Error(t('eagri.update.log.noSize'))
  const polygon = soundOutline(outline)
  followNewId(given.record, polygon, registered)
  const before = EagriLandAreas.findEagriLandAreaByIDDPB(IDDPB)
  // only the public register is asked for land by name
  const known = asked ? withKnown(given, before) : withVersions(given, before)
  const block = { ...known, polygon, since: given.record.PLATNOSTOD }
  const { record } = known
  const isNew = !before
  const changes = [writeLandArea(block)]
  const written: WrittenBlock = { mayBeFreed: false, isKept: false, isAdded: false }
  let isFollowed = false
  if (!avoidSyncFields) {
    const { field, change, taken = [], shared, wholes } = writeField(block, choices)
    changes.push(change)
    const mayBeFreed = taken.some(followsBlock)
    const isKept = isNew && !field && taken.length > 0 && !mayBeFreed
    Object.assign(written, {
      mayBeFreed,
      isKept,
      isAdded: shared !== undefined && !hadBefore(field!),
      shared: shared ? field?._id : undefined,
      wholes,
    })
    if (field && !avoidSyncCrops) changes.push(writeCrops(field, given.crops ?? []))
    isFollowed = !!field?.can_update
  }
  if (!isFollowed && !same(before?.polygon, polygon)) written.leased = leasedWith(block, before?.polygon, choices)
  const told = changes.filter(Boolean).join(', ')
  AppLogsModel.noteImport(told || t('eagri.update.log.unchanged'), record)
  return written
}

interface Measured extends PortalBlock {
  polygon: Land
  /** When the register's record of it began, if that says. */
  since?: Day | undefined
}

const wantsNone = (record: LandArea, { avoidSyncFields }: Choices) => avoidSyncFields || wantsNoFields(record)

/** What the farm has on a block since the registry has joined other land to its own, be it strip by strip. */
function leasedWith(block: Measured, before: Land | undefined, choices: Choices): Land | undefined {
  const { record, polygon } = block
  const iddpb = record.IDDPB!
  if (record.customer) return undefined
  // a new block is told to who wants no field on it, unless he has none at all yet
  const isMissed = () => !before && wantsNone(record, choices) && !!Fields.findOne(ownedWhere(ownLand))
  if (!Fields.findFieldsByIddpb(iddpb).count() && !isMissed()) return undefined
  const others = { ...ownLand, 'land_area.IDDPB': { $ne: iddpb } }
  const had = EagriLandAreas.find(ownedWhere(others), { fields: { polygon: 1 } }).frozen()
  const leased = freeLand(polygon, outlinesOf([...had, { polygon: before }]))
  if (leased && reaches(polygon, leased)) return leased
  const free = freeOn(polygon)
  if (!before || !free || !reaches(polygon, free)) return undefined
  const then = freeOn(before)
  return then && reaches(before, then) ? undefined : free
}

function writeLandArea({ record, versions, name, polygon, parcels }: Measured): string {
  const before = EagriLandAreas.findEagriLandAreaByIDDPB(record.IDDPB!)
  const values = {
    land_area: record,
    polygon,
    size: sizeOf(record),
    ...(name && { name }),
    ...(versions && { land_area_hist: [...versions] }),
    ...(parcels && { kn: { PUDNIBLOK: { PREKRYVPARKN: [...parcels] } } }),
  }
  if (!before) {
    EagriLandAreas.insert({ ...values, last_updated: new Date() })
    return t('eagri.update.log.newBlock')
  }
  const current = Object.keys(values).every(key => same(before[key as keyof typeof before], values[key as never]))
  if (current && !before.archived) return ''
  EagriLandAreas.update(before._id, { $set: { ...values, archived: null, last_updated: new Date() } })
  return t('eagri.update.log.changedBlock')
}

/**
 * Somebody asks for this land by name: what he had archived of it comes back, if it was whose he says. What has taken the
 * place of an archived field since would then count twice, so the last ones go first, as far as the block has land for them.
 */
function takeAgain({ record, polygon }: Measured): void {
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

const namesOf = (fields: readonly Pick<Field, 'name'>[]) =>
  fields.map(({ name }) => name ?? t('fields.list.unnamed')).join(', ')

export const shortly = ({ name, record }: Pick<PortalBlock, 'name' | 'record'>): FieldLeft => ({
  name: [name, `${record.ZKOD} ${record.CTVEREC}`].filter(Boolean).join(', '),
  hectares: sizeOf(record),
})

function calledAs({ district, ZKOD }: LandArea, given?: string) {
  const name = given ?? `${district?.KUNAZEV ?? ''} ${ZKOD}`.trim()
  return { name, name_na: latinise(name) }
}

const wantsNoFields = ({ UZIVATEL }: LandArea): boolean =>
  Fields.updateOnlyExisting(UZIVATEL?.IDUZIVATELE ?? '', currentCaller().userId)

interface Written {
  field?: Field | undefined
  change: string
  /** Fields that have this land already, or stand on the block without it. */
  taken?: readonly Readonly<Partial<Field>>[]
  /** Of a new field: hectares that others have too. */
  shared?: number
  wholes?: readonly WholeField[] | undefined
}

/** The farm has this land already, drawn by hand or left over from another block. Its outline and hectares stay. */
function linked({ record, polygon }: Measured, taken: readonly Readonly<Field>[]): boolean {
  const [field, ...others] = taken
  if (!field?.polygon || others.length || !isSameLand(field.polygon, polygon)) return false
  if (!field.land_area?.customer !== !record.customer) return false
  const [had, has] = [field.size ?? 0, sizeOf(record)]
  const isWhole = Math.min(had, has) > 0.9 * Math.max(had, has)
  return isWhole && !field.land_area?.IDDPB && Fields.update(field._id, { $set: { land_area: record } }) > 0
}

/** Land that none of the farm's own fields has. */
function freeOn(polygon: Land): Land | undefined {
  return freeLand(polygon, outlinesOf(besides(polygon, { iddpb: '', customer: false, since: tomorrow() })))
}

const ownLand = { ...alive, 'land_area.customer': { $ne: 1 } }
const ownOnBlocks = { ...ownLand, 'land_area.IDDPB': { $ne: null } }

/**
 * Fields whose own block the registry has divided, joined or renamed are on the one that has their land now. A block that is
 * left with its number may have had fields on what is another one since.
 */
function takeOver({ record, polygon }: Measured, registered: ReadonlySet<string> | undefined): Readonly<Field>[] {
  if (!registered || record.customer) return []
  const staying = Fields.findFieldByIDDPB(record.IDDPB!) ? registered : [record.IDDPB!]
  const moving = { ...ownLand, 'land_area.IDDPB': { $nin: [...staying, null] }, ...overlapping(tomorrow()) }
  const others = Fields.find(ownedWhere(moving)).frozen()
  const here = others.filter(field => field.polygon && isWithin(field.polygon, polygon))
  return here.filter(field => Fields.update(field._id, { $set: { land_area: record } }))
}

/** Fields that came from a file know the codes of their block alone; what records and reports ask of it comes with the block. */
function tellFields({ record }: Measured): boolean {
  if (record.customer) return false
  const bare = { ...alive, 'land_area.IDDPB': record.IDDPB, 'land_area.VYMERA': null, 'land_area.customer': null }
  return Fields.update(ownedWhere(bare), { $set: { land_area: record } }, { multi: true }) > 0
}

/** Since when a field has all of its block, where others that were joined with it went on beside it. */
function wholeSince({ _id, valid_from }: Field, iddpb: string): Day | undefined {
  const beside = { ...alive, _id: { $ne: _id }, 'land_area.IDDPB': iddpb, valid_to: { $gte: valid_from } }
  const end = Fields.findOne(ownedWhere(beside), { sort: { valid_to: -1 } })?.valid_to
  return end && dayOf(new Date(end.getTime() + 1))
}

/** The one field that the block is worked as, and what has happened to it. A divided block is the farmer's own doing. */
function writeField(block: Measured, choices: Choices): Written {
  const { record, versions, name, polygon } = block
  const iddpb = record.IDDPB!
  if (choices.asked) takeAgain(block)
  const [isOthersNow, isTold] = [changeHands(block), tellFields(block)]
  const moved = takeOver(block, choices.registered)
  const linkedTo = (fields: readonly Readonly<Field>[]) => t('eagri.update.log.linked', { field: namesOf(fields) })
  const unchanged = moved.length ? linkedTo(moved) : isOthersNow || isTold ? t('eagri.update.log.changedField') : ''
  const current = Fields.findFieldsByIddpb(iddpb, tomorrow()).fetch()
  if (current.length > 1) {
    const fields = current.map(({ _id }) => Fields.findOne(_id)!)
    // once these are on the block that has their land, the field that stays may have all of this one
    const taken = fields.filter(field => followsBlock(field) && field.polygon && !reaches(field.polygon, polygon))
    const blocks = taken.length ? ownBlocks(choices.registered ?? []) : new Map()
    if (taken.filter(field => putOnBlock(field, blocks)).length) return writeField(block, choices)
    const changes = fields.flatMap(field => keepOnBlock(field, record) ?? [])
    return { change: changes[0]?.change ?? unchanged, taken, wholes: changes.flatMap(({ wholes }) => wholes) }
  }
  const size = sizeOf(record)
  // what the block was before it got the field says nothing of that
  const parcel = parcelOf(record, versions?.slice(moved.length ? -1 : 0))
  if (!current[0]) {
    if (Fields.findOne(ownedWhere({ ...alive, 'land_area.IDDPB': iddpb, valid_from: { $gt: new Date() } })))
      return { change: '' }
    const last = Fields.findFieldByIDDPB(iddpb)
    // he has ended or archived them himself; that it was a customer's, or is one's since, is another matter
    if (last && !last.land_area?.customer === !record.customer) return { change: t('eagri.update.log.fieldGone') }
    if (wantsNoFields(record)) return { change: '' }
    const began = startOfDay(versions?.[0]?.PLATNOSTOD ?? record.PLATNOSTOD ?? '2004-05-01')
    const since = new Date(Math.max(+began, last?.valid_to ? +last.valid_to + 1 : 0))
    const { taken, shared, free } = landUnder(polygon, { iddpb, customer: !!record.customer, since })
    if (linked(block, taken)) return { ...writeField(block, choices), change: linkedTo(taken) }
    if (taken.length) return { change: t('eagri.update.log.landTaken', { fields: namesOf(taken) }), taken }
    const id = Fields.insert({
      ...calledAs(record, name),
      size,
      polygon,
      land_area: record,
      parcel,
      can_update: true,
      valid_from: free,
      last_update: new Date(),
    })
    return { field: Fields.findOne(id), change: t('eagri.update.log.newField'), shared }
  }
  const field = Fields.findOne(current[0]._id)!
  if (!field.can_update) return { field, change: unchanged }
  const isRedrawn = !!field.polygon && !same(field.polygon, polygon)
  // what a neighbour had is a field by itself, as something else grows there
  const taken = isRedrawn ? othersOn(field.polygon!, block, choices) : []
  const change = taken.length ? t('eagri.update.log.joined', { fields: namesOf(taken) }) : unchanged
  const left = taken.length ? freeLand(polygon, outlinesOf(taken)) : polygon
  if (!left) return { field, change, taken }
  const whole = { land_area: record, polygon, size, parcel: withPast(parcel, field.parcel, wholeSince(field, iddpb)) }
  return { field, taken, change, ...follow(field, taken.length ? partOf(field, left, record) : whole) }
}

/** Of several fields on a block each keeps what it has there, unless the farmer has drawn it himself. */
function keepOnBlock(field: Field, record: LandArea) {
  const [left] = field.can_update && field.polygon ? onBlocks(field.polygon, ownBlocks([record.IDDPB!])) : []
  return left && follow(field, partOf(field, left.polygon, record))
}

/** Corners of a strip are farther from the field than its sides. */
const AROUND = 1.5

/** What a new measuring has given to a block with several fields, and is in none yet, is in those beside it. */
function shareStrips({ record, polygon }: LandOfBlock): void {
  const following = { ...ownLand, can_update: true, 'land_area.IDDPB': record.IDDPB!, ...overlapping(tomorrow()) }
  const fields = Fields.find(ownedWhere(following), { fields: { polygon: 1 }, sort: { size: -1 } }).frozen()
  if (!fields.length || fields.some(field => same(field.polygon, polygon))) return
  const free = freeOn(polygon)
  if (!free || reaches(polygon, free)) return
  for (const strip of partsOf(free)) {
    const around = oturf.length({ type: 'Feature', properties: {}, geometry: strip }, { units: 'meters' })
    const width = (storedHectares(strip) * 20_000) / around
    const near = fields.flatMap(({ _id, polygon: land }) => {
      const reached = land && oturf.buffer(land, width * AROUND, { units: 'meters' })?.geometry
      const beside = reached && sharedLand(boxed(reached), boxed(strip))
      return beside ? [{ _id, beside }] : []
    })
    let left: Land | undefined = strip
    for (const [i, { _id, beside }] of near.entries()) {
      const more: Land | undefined = i === near.length - 1 ? left : left && sharedLand(boxed(left), boxed(beside))
      if (!left || !more) continue
      const field = Fields.findOne(_id)!
      follow(field, partOf(field, union(field.polygon, more), record))
      left = freeLand(left, [{ polygon: more }])
    }
  }
}

/** Only now each field has given up what is another block's. */
export function* shareBlocks(blocks: OwnBlocks): Generator<() => void> {
  for (const block of blocks.values())
    yield () => {
      try {
        shareStrips(block)
      } catch (fault) {
        // the log has named it already, as it couldn't be written either
        if (!(fault instanceof Tangled)) throw fault
      }
    }
}

/** A field has what its block gives it now; what it was is told if that is less. */
function follow(field: Field, values: ReturnType<typeof partOf>) {
  if (Object.entries(values).every(([key, value]) => same(field[key as keyof typeof values], value))) return undefined
  Fields.update(field._id, { $set: { ...values, last_update: new Date() } })
  const had = field.size ?? 0
  if (values.size > had) growOnMore(field, values)
  const isLess = !!field.polygon && values.size < MEASURED * had
  return { change: t('eagri.update.log.changedField'), wholes: isLess ? [wholeOf(field)] : [] }
}

/** Whose land the field would take over if it followed its block: who has it, had it until now or has yet to pass it on. */
function othersOn(before: Land, { record, polygon }: Measured, { registered, wholes = [] }: Choices) {
  const beside = besides(polygon, { iddpb: record.IDDPB!, customer: !!record.customer, since: tomorrow() })
  const drawn = beside.filter(field => !followsBlock(field))
  const following = beside.filter(followsBlock)
  const gone = registered ? grownOver(before, polygon, Fields.find(ownedWhere(ended)).frozen()) : []
  const blocks = gone.length ? ownBlocks(registered!) : new Map()
  const waiting = gone.filter(field => isWaiting(field, blocks) && freeSince(field, field.valid_to!, blocks))
  // those will be measured too, these stay where they are
  return [
    ...grownOver<WholeField>(before, polygon, [...following, ...wholes]),
    ...grownOver(before, polygon, drawn, DRAWN_STRIP),
    ...waiting,
  ]
}

const wholeOf = ({ _id, name, size, polygon, parcel }: Field): WholeField => ({ _id, name, size, polygon, parcel })

/** What is on the whole field is on a strip too that it has by measuring; what was sown before it got more land isn't there. */
function growOnMore(field: Field, { size, parcel }: { size: number; parcel: Parcel }): void {
  const since = startOfDay(parcel.PARCELAVERZE?.at(-1)?.PARCELAVERZEOD ?? new Date())
  const sown = {
    ...alive,
    parent_id: null,
    land_area_id: field._id,
    valid_from: { $lte: since },
    ...overlapping(since),
  }
  const isMore = (field.size ?? 0) < MEASURED * size
  const standing = isMore ? FieldCrops.find(ownedWhere(sown)).fetch() : []
  fieldCorrected({ field, size })
  for (const { _id, covered_area = field.size } of standing) FieldCrops.update(_id, { $set: { covered_area } })
}

/**
 * A declared crop is remembered as it came, so that what the farmer has changed since is only overwritten when the
 * declaration itself has changed. Where he has entered a crop of his own, his holds.
 */
function writeCrops(field: Field, declared: readonly DeclaredCrop[]): string {
  let written = 0
  // parts that were made since, and fields that were joined, have the earlier crops with the land that they were
  const since = declared.filter(({ to }) => !to || to >= field.valid_from)
  const grown = since.length ? FieldCrops.find(ownedWhere(onField(field._id, undefined))).fetch() : []
  for (const crop of since) {
    const isInTheWay = matcher({ ...alive, parent_id: null, ...overlapping(crop.from, crop.to) })
    const values = {
      crop_id: crop.crop,
      crop_name: EagriCrops.findOne(crop.crop)?.['lpi:NAZEV'] ?? '...',
      valid_from: crop.from,
      valid_to: crop.to ?? null,
      eagri_crop_record: { ...crop },
    }
    const before = grown.find(({ eagri_crop_record }) => eagri_crop_record?.id === crop.id)
    if (before && same(before.eagri_crop_record, values.eagri_crop_record)) continue
    if (before) FieldCrops.update(before._id, { $set: values })
    else {
      if (grown.some(isInTheWay)) continue
      const id = FieldCrops.insert({ ...values, land_area_id: field._id })
      grown.push(FieldCrops.findOne(id)!)
    }
    written++
  }
  return written ? t('eagri.update.log.crops', { count: written }) : ''
}

const ofFarm = (registryUser: string, ids: readonly string[]) => ({
  'land_area.UZIVATEL.IDUZIVATELE': registryUser,
  'land_area.customer': { $ne: 1 },
  'land_area.IDDPB': { $nin: [...ids, null] },
})

/** Blocks that the farm no longer has in the registry leave its list; work that was written down on its fields stays. */
export function* archiveLostBlocks(ids: readonly string[], registryUser: string): Generator<() => void> {
  const lost = ownedWhere({ ...alive, ...ofFarm(registryUser, ids) })
  for (const { _id, land_area } of EagriLandAreas.find(lost, { fields: { land_area: 1 } }).fetch())
    yield () => {
      EagriLandAreas.update(_id, { $set: { archived: new Date() } })
      AppLogsModel.noteImport(t('eagri.update.log.lostBlock'), land_area)
    }
}

/** Fields that stay on such blocks. Only the farmer knows whether he has given up the land, so he ends them himself. */
export function* fieldsOfLostBlocks(
  ids: readonly string[],
  blocks: OwnBlocks,
  registryUser: string,
  lost: FieldLeft[],
): Generator<() => void> {
  const there = ownedWhere({ ...alive, ...ofFarm(registryUser, []), ...overlapping(tomorrow()) })
  for (const field of Fields.find(there, { sort: { name: 1 } }).fetch())
    yield () => {
      if (ids.includes(field.land_area!.IDDPB!) && !isGivenUp(field, blocks)) return
      const { _id, name = t('fields.list.unnamed'), size: hectares = 0 } = field
      const until = lastDayBefore(field, blocks)
      lost.push({ field: _id, name, hectares, ...(until && { until }) })
    }
}

/** Its block is left, but without the part on which the field was made. */
function isGivenUp({ polygon, land_area }: Field, blocks: OwnBlocks): boolean {
  const whole = blocks.get(land_area!.IDDPB!)
  return !!polygon && !!whole && !same(whole.polygon, polygon) && !onBlocks(polygon, blocks).length
}

/** The last day on which the registry had the field's land as it was. */
function lastDayBefore({ polygon, valid_from, land_area }: Field, blocks: OwnBlocks): Day | undefined {
  const iddpb = land_area?.IDDPB ?? ''
  // what came over its border while its own block was there has not ended it
  const gone = blocks.has(iddpb) ? undefined : EagriLandAreas.findEagriLandAreaByIDDPB(iddpb)?.land_area
  const known = [dayOf(valid_from), dayOf(gone?.PLATNOSTOD)]
  const began = (polygon ? onBlocks(polygon, blocks) : []).map(({ record }) => dayOf(record.PLATNOSTOD))
  const [first] = began.filter(day => known.every(before => day > before)).sort()
  return first && dayOf(addDays(startOfDay(first), -1))
}

/** Of land that was given up for longer nobody asks what grew there. */
const A_YEAR = 366

/** Land that is free on blocks that have other fields already, which would leave it to nobody. */
function freeOf({ polygon }: Pick<Field, 'polygon'>, at: Date, blocks: OwnBlocks) {
  // a field that has ended at this very instant is over
  const others = Fields.find(ownedWhere({ ...alive, ...overlapping(new Date(at.getTime() + 1)) })).frozen()
  const free = freeLand(polygon!, outlinesOf(others))
  return free ? onBlocks(free, blocks, polygon) : []
}

const restOf = (...asked: Parameters<typeof freeOf>) => freeOf(...asked).filter(({ record }) => !wantsNoFields(record))

const ended = {
  ...ownOnBlocks,
  valid_to: { $ne: null },
  joined_into: null,
}

/**
 * Whether nothing goes on yet from a field that has ended, though the registry has its land on other blocks now. What is on
 * its own block still he has given up, and who has made something of the land since has said what becomes of it.
 */
function isWaiting({ _id, polygon, valid_to: end, land_area }: Readonly<Field>, blocks: OwnBlocks): boolean {
  const there = polygon ? onBlocks(polygon, blocks) : []
  const [own] = there.filter(({ record }) => record.IDDPB === land_area!.IDDPB)
  if (there.length === (own ? 1 : 0) || (own && isWithin(polygon!, own.polygon))) return false
  return !Fields.findOne(ownedWhere({ previous_field_id: _id, valid_from: { $gte: end! } }))
}

/** When an ended field's land is on the blocks of today, whose own fields don't reach there. */
function freeSince(field: Readonly<Field>, end: Date, blocks: OwnBlocks): Date | undefined {
  if (end >= tomorrow()) return undefined
  const until = lastDayBefore(field, blocks)
  const at = new Date(Math.max(end.getTime(), until ? endOfDay(until).getTime() : 0) + 1)
  return at <= addDays(end, A_YEAR) ? at : undefined
}

/** A new field on a block that has come together from several fields has only what is in none of these. */
function makeWay(land: Land, since: Date): void {
  const made = { ...alive, created: { $gte: since }, can_update: true, previous_field_id: null }
  for (const { _id, polygon, land_area } of Fields.find(ownedWhere(made)).fetch()) {
    if (!polygon || isWithin(polygon, land) || !reaches(land, polygon)) continue
    const others = Fields.find(ownedWhere({ ...ownLand, _id: { $ne: _id }, ...overlapping(tomorrow()) })).frozen()
    const left = freeLand(polygon, outlinesOf([{ polygon: land }, ...others]))
    if (left && reaches(polygon, left)) Fields.update(_id, { $set: measuredAs(left, land_area!) })
    else Fields.archiveFields([_id])
  }
}

/** Fields that the farmer has ended because their blocks were divided pass on what grows there, and what was done for them. */
export function* goOnFromEnded(blocks: OwnBlocks, since: Date): Generator<() => void> {
  // small ones first, as the fields on new blocks would seem to go on from the large one beside them
  for (const { _id } of Fields.find(ownedWhere(ended), { fields: { _id: 1 }, sort: { size: 1 } }).fetch())
    yield () => {
      const field = Fields.findOne({ ...ended, _id })
      if (field && isWaiting(field, blocks)) goOnFrom(field, blocks, since)
    }
}

/** The first fields on its land after it go on from a field that has ended. */
function goOnFrom(field: Field, blocks: OwnBlocks, since: Date): void {
  const { polygon: land, size = 0, valid_to: end } = field
  // parts that were made in a list have the outline of the whole: which land was whose, nobody knows
  if (!land || !end || size < 0.9 * storedHectares(land)) return
  const later = Fields.find(ownedWhere({ ...alive, valid_from: { $gte: end } }), { sort: { valid_from: 1 } })
    .frozen()
    .filter(({ polygon }) => polygon && isWithin(polygon, land))
  const at = later[0]?.valid_from ?? freeSince(field, end, blocks)
  if (!at || at > addDays(end, A_YEAR)) return
  // those after other fields go on from these
  const parts = later.filter(({ previous_field_id, land_area, polygon }) => {
    const iddpb = land_area?.IDDPB ?? ''
    if (previous_field_id || !blocks.has(iddpb)) return false
    return landUnder(polygon!, { iddpb, customer: false, since: at }).free <= at
  })
  if (later.length && Number(parts[0]?.valid_from) !== Number(at)) return
  makeWay(land, since)
  for (const { record, polygon } of restOf(field, at, blocks)) {
    const rest = { land_area: record, ...measuredAs(polygon, record), can_update: true, valid_from: at }
    parts.push(Fields.findOne(Fields.insert(rest))!)
  }
  if (!parts.length) return
  const ids = parts.map(({ _id }) => _id)
  for (const part of parts) {
    const { _id } = part
    const named = calledAfter(field, part, parts)
    // a block that was divided more than once, or measured since, is younger than the farm's work on its land
    Fields.update(_id, { $set: { previous_field_id: field._id, valid_from: at, ...named } })
  }
  const growing = FieldCrops.find({ ...alive, parent_id: null, land_area_id: field._id, ...overlapping(at) }).fetch()
  // the registry has declared the same for them
  for (const { valid_from, valid_to } of growing) {
    const twins = { ...alive, land_area_id: { $in: ids }, ...overlapping(valid_from, valid_to) }
    FieldCrops.update(twins, { $set: { archived: new Date() } }, { multi: true })
  }
  fieldDivided({ field, parts, at })
}

/**
 * A block was divided, and the part that has kept its number the field too: the whole is a field of the past, and that part
 * goes on from it as the others do.
 */
export function goOnFromWhole({ _id, ...whole }: WholeField, blocks: OwnBlocks, since: Date): void {
  const found = Fields.findOne(ownedWhere({ ...alive, _id, ...overlapping(tomorrow()) }))
  if (!found) return
  const { _id: _, created: _c, previous_field_id: _p, ...part } = found
  const made = { ...alive, created: { $gte: since }, 'land_area.customer': { $ne: 1 }, previous_field_id: null }
  const others = Fields.find(ownedWhere(made), { sort: { valid_from: 1 } })
    .fetch()
    .filter(({ polygon }) => polygon && reaches(whole.polygon!, polygon))
  const now = new Date()
  if (!others.length && !restOf(whole, now, blocks).length) return
  const began = others[0]?.valid_from
  // the other block may be older than what it has got of this one
  const given = startOfDay(part.land_area?.PLATNOSTOD ?? part.valid_from)
  const at = began && began > part.valid_from ? new Date(Math.max(+began, +given)) : now
  for (const other of others) if (other.valid_from < at) Fields.update(other._id, { $set: { valid_from: at } })
  const land_area_id = Fields.insert({ ...part, valid_from: at })
  // what the registry has declared by now is for this part alone
  const declared = { land_area_id: _id, created: { $gte: part.last_update } }
  FieldCrops.update(ownedWhere(declared), { $set: { land_area_id } }, { multi: true })
  Fields.update(_id, { $set: { ...whole, valid_to: new Date(at.getTime() - 1) } })
  goOnFrom(Fields.findOne(_id)!, blocks, since)
}

/** What of a new field is in others too, as far as these have not given it away since. */
export function stillShared(_id: string): FieldLeft[] {
  const { polygon, land_area: record } = Fields.findOne({ ...alive, _id }) ?? {}
  if (!polygon || !record) return []
  const { shared: hectares } = landUnder(polygon, { iddpb: record.IDDPB!, customer: false, since: tomorrow() })
  const name = EagriLandAreas.findEagriLandAreaByIDDPB(record.IDDPB!)?.name
  return hectares ? [{ ...shortly({ name, record }), hectares }] : []
}

/** Leased land that no field of its block has grown to is a field by itself; who wants no new ones is told of it. */
export function makeFieldOn(leased: Land, blocks: OwnBlocks, choices: Choices, joined: FieldLeft[]): void {
  for (const { record, polygon } of freeOf({ polygon: leased }, new Date(), blocks)) {
    const name = EagriLandAreas.findEagriLandAreaByIDDPB(record.IDDPB!)?.name
    if (wantsNone(record, choices)) {
      joined.push({ ...shortly({ name, record }), hectares: storedHectares(polygon) })
      continue
    }
    const valid_from = startOfDay(record.PLATNOSTOD ?? new Date())
    const land = { land_area: record, ...measuredAs(polygon, record), can_update: true, valid_from }
    Fields.insert({ ...calledAs(record, name), ...land })
    AppLogsModel.noteImport(t('eagri.update.log.newField'), record)
  }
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
  return Fields.update(_id, { $set: part }) > 0
}

/** Each field is on the block that has its land, now that all blocks are as the registry has them. */
export function* putOnBlocks(blocks: OwnBlocks): Generator<() => void> {
  const own = ownedWhere({ ...ownOnBlocks, ...overlapping(tomorrow()) })
  for (const { _id } of Fields.find(own, { fields: { _id: 1 } }).fetch())
    yield () => void putOnBlock(Fields.findOne(_id)!, blocks)
}
