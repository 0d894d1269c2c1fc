import { round } from '../../core/data/numbers.ts'
import { dayOf } from '../../core/data/dates.ts'
import { season } from '../../core/data/schemas/defs.ts'
import { summerBefore } from '../../crops/data/season.ts'
import {
  as,
  currentCaller,
  date,
  Failure,
  free,
  type Input,
  list,
  method,
  owned,
  ownedAlive,
  ownedWhere,
  publication,
  record,
  same,
  type SchemaError,
  type Selector,
  text,
  unchangedSince,
} from '../../platform/data.ts'
import { type FieldCrop, FieldCrops, namingField } from './cropRecords.ts'
import { withLandOf } from './cropsBeside.ts'
import { asBeforeSowing, forSowing } from './cropsForSowings.ts'
import { isForAnInstant, mayHaveCrops } from './endedFields.ts'
import { type EndedPart, EndedParts, endedPartsOf, endOnParts, sumOfHectares, withOthers } from './endedParts.ts'
import { placesThen } from './enteredOnParts.ts'
import { Fields, withoutOutline } from './fieldRecords.ts'
import { cropsAsOwn, keptByFields, keptFromGroup, ownRecord, sowOnFields } from './grownCrops.ts'
import { FieldsGroups, groupOn, groupsWith, wholeFields, withoutOutlines } from './groupRecords.ts'
import { idOrIds } from './ids.ts'
import { EDIT_CROPS, PICK_FIELDS, SEE_FIELDS } from './permissions.ts'
import {
  cameFrom,
  cameFromOthersToo,
  comeBack,
  correctSown,
  earlierPlaces,
  goOnWithLand,
  isEnteredAnew,
  isReplacedThere,
  laterPlaces,
  takePlace,
  wasJoined,
  wentOnAs,
} from './lateCrops.ts'
import { Refusals } from './refusals.ts'
import { shareSown } from '../../activities/data/sownHectares.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { CropPlace, FieldCropsSchema, SOWN } from './schemas/fieldCrops.ts'
import { makeRoomOn, sharedBefore, shareOut, takeRoomOf } from './sharedOut.ts'
import { takenBy } from './takenPlace.ts'
import { alive, overlapping, validAt } from './validity.ts'

export { type FieldCrop, FieldCrops, type ListedCrop } from './cropRecords.ts'

/** What a save of a crop may hold. */
const CropChange = FieldCropsSchema.pick(
  '_id',
  'land_area_id',
  'land_areas_group_id',
  'parent_id',
  'valid_from',
  'valid_to',
  'covered_area',
  'show_first_year_in_report',
  ...SOWN,
)
type CropChange = Partial<Input<typeof CropChange>>
export type SentCrop = { [F in keyof CropChange]: CropChange[F] | null } & {
  /** Parts by dotted paths. */
  before?: Readonly<Record<string, unknown>> | undefined
  /** Refused where the field has another crop at that time: two people may have found the same place free. */
  alone?: boolean
  /** Hectares that it was sown on, if not all of the field. Where another crop was recorded meanwhile, it stands on these beside that. */
  part?: number | undefined
  /** All its hectares that have made way for other crops, each with their last day; its own are those of the rest. */
  ended?: readonly EndedPart[] | undefined
  /** Those that it had when somebody was asked. */
  ended_before?: readonly EndedPart[] | undefined
  /** For the page alone, which has none of the register: the server knows the name. */
  crop_name?: string | undefined
  /** The id of its former record, by which other devices know it, where it is recorded anew. */
  known_as?: string | undefined
}

const inRange = record({ fieldId: text(), fromDate: date(), toDate: date() })
const reading = { may: PICK_FIELDS, refused: Refusals.signIn, on: 'server' } as const

/**
 * The crop register's name of a crop. One that the register has dropped since keeps the name that it had, and one that
 * the farm has deleted stays where it grows.
 */
function nameOfCrop(cropId: string, before?: FieldCrop, shown?: string): string {
  const crop = EagriCrops.findOne(ownedWhere({ _id: cropId }, true))
  if (!crop && shown && currentCaller().isSimulation) return shown
  if ((!crop || crop.archived) && before?.crop_id !== cropId) throw new Failure(501, 'fields.crop.unknown')
  return crop?.['lpi:NAZEV'] ?? before?.crop_name ?? '...'
}

function tidy<T>(clean: () => T): T {
  try {
    return clean()
  } catch (fault) {
    const { reason, details } = fault as SchemaError
    throw new Failure(501, reason, details)
  }
}

/** Each answer about nitrogen by itself: two people may give different ones at a time. */
const byAnswers = ({ nitro, ...values }: Partial<FieldCrop>): Record<string, unknown> => ({
  ...values,
  ...(nitro === null && { nitro }),
  ...Object.fromEntries(Object.entries(nitro ?? {}).map(([name, answer]) => [`nitro.${name}`, answer])),
})

/** The further crops of a mixture as people edit them; names and times follow by themselves. */
const asEdited = (crops: unknown) =>
  ((crops ?? []) as Partial<FieldCrop>[]).map(({ crop_id, fertilizer, varieties, nitro }) => {
    return { crop_id, fertilizer: !!fertilizer, varieties: varieties ?? [], nitro: nitro ?? {} }
  })
const comparable = <C extends object>(crop: C): C => ('crops' in crop ? { ...crop, crops: asEdited(crop.crops) } : crop)

/** They grow as long as their mixture, and record books name them. */
const asMixed = (
  { crops, valid_from, valid_to }: Pick<FieldCrop, 'crops' | 'valid_from' | 'valid_to'>,
  before?: FieldCrop,
) =>
  crops.map(crop => {
    const known = EagriCrops.findOne(ownedWhere({ _id: crop.crop_id ?? { $in: [] } }, true))
    if (known?.archived && !before?.crops?.some(({ crop_id }) => crop_id === known._id))
      throw new Failure(501, 'fields.crop.unknown')
    return { ...crop, valid_from, valid_to, crop_name: known?.['lpi:NAZEV'] ?? crop.crop_name }
  })

/** The further crops that a crop has by now; nothing where nobody has said anything of them. */
function mixedIn(said: Partial<FieldCrop>, crop: Parameters<typeof asMixed>[0], before?: FieldCrop) {
  if ('mixture' in said && !said.mixture) return { crops: [] }
  return crop.crops?.length ? { crops: asMixed(crop, before) } : {}
}

function mustBeOwn(fieldId: string | undefined, groupId: string | undefined): void {
  const strange = (fieldId && !mayHaveCrops(fieldId)) || (groupId && !FieldsGroups.find(ownedAlive(groupId)).count())
  if (strange) throw new Failure(404, 'common.notFound')
}

/** Where a crop would be in the way of one on this field, or of this group: its fields may be in other groups, too. */
function placesOf({ land_area_id, land_areas_group_id }: Partial<FieldCrop>): Selector[] {
  const group = land_area_id ? undefined : FieldsGroups.findOne(ownedAlive(land_areas_group_id ?? []), withoutOutlines)
  const fields = land_area_id ? [land_area_id] : group ? wholeFields(groupOn(group).land_areas) : []
  const groups = [...(group ? [group] : []), ...groupsWith(fields)].map(({ _id }) => _id)
  return [{ land_area_id: { $in: fields } }, { land_areas_group_id: { $in: groups } }]
}

/** Crops of one field or group: more than a century has. Whoever reads them compares each with the others. */
const MOST_CROPS = 500
function mustHaveRoom({ land_area_id, land_areas_group_id }: Partial<FieldCrop>): void {
  const place = land_area_id ? { land_area_id } : { land_areas_group_id: land_areas_group_id ?? null }
  if (FieldCrops.find(ownedWhere({ ...alive, ...place })).count() >= MOST_CROPS)
    throw new Failure(413, 'common.farmKindFull')
}

/** Another crop that the field has at the same time, or a field of the group; those of a mixture grow with it. */
export function clashOf(
  crop: Partial<Pick<FieldCrop, '_id' | 'land_area_id' | 'land_areas_group_id' | 'valid_to'>> & { valid_from: Date },
  which: Selector = {},
  isBeside: (other: FieldCrop) => boolean = () => false,
) {
  const { _id, land_area_id, valid_from, valid_to } = crop
  const others = { ...(_id && { _id: { $ne: _id } }), $and: [{ $or: placesOf(crop) }] }
  const clash = { ...alive, ...which, parent_id: null, ...others, ...overlapping(valid_from, valid_to) }
  const found = FieldCrops.find(ownedWhere(clash), { sort: { valid_from: 1, _id: 1 } })
    .fetch()
    // clover of former years may have made way as soon as it came with its land
    .find(each => !isForAnInstant(each) && !isBeside(each))
  const field = found?.land_areas_group_id && land_area_id ? Fields.findOne(owned(land_area_id), withoutOutline) : null
  // whoever ends a group's crop for what this field is to have ends it there alone
  return (field && cropsAsOwn([found!], field)[0]) ?? found
}

/** The same on what the field has become since: fields that were joined may each bring a crop for some of it. */
export const clashLater = (crop: Partial<FieldCrop> & { valid_from: Date }, which: Selector = {}) =>
  crop.land_area_id ? clashOnAll(laterPlaces(crop), which) : undefined

const clashOnAll = (
  places: ReturnType<typeof laterPlaces>,
  which: Selector,
  isBeside?: Parameters<typeof clashOf>[2],
) => places.map(place => clashOf(place, { covered_area: null, ...which }, isBeside)).find(other => !!other)

/** Whether a crop is recorded for all of its field, and was sown on a part of it. */
function isSownOnPart(crop: FieldCrop): boolean {
  const field = Fields.findOne(owned(crop.land_area_id ?? []), withoutOutline)
  return !!field && !!shareSown(crop, field)
}

/**
 * The same on what the field was before: a crop may be dated back to its sowing. There nobody ends last year's crop or a catch crop for
 * it any more, and most entries last until the end of the year.
 */
export function clashBefore(crop: Partial<FieldCrop> & { valid_from: Date }, which: Selector = {}) {
  const haveMadeWay = [{ valid_from: { $lt: summerBefore(crop.valid_from) } }, { fertilizer: true }]
  return crop.land_area_id ? clashOnAll(earlierPlaces(crop), { ...which, $nor: haveMadeWay }, isSownOnPart) : undefined
}

const isMoved = (before: FieldCrop, now: { valid_from: Date; valid_to?: Date | null | undefined }) =>
  Number(before.valid_from) !== Number(now.valid_from) || Number(before.valid_to ?? 0) !== Number(now.valid_to ?? 0)

/** What stands in the way where a crop is to be entered or moved. */
function clashAt(crop: Partial<FieldCrop> & { valid_from: Date }, before: FieldCrop | undefined, isOnPart: boolean) {
  if (before && !isMoved(before, crop)) return undefined
  const which = {
    // whoever says how much of the field it has knows that others stand beside it
    ...(isOnPart && { crop_id: crop.crop_id }),
    // and what has stood beside it already may stay
    ...(before && { $nor: [overlapping(before.valid_from, before.valid_to)] }),
  }
  return (
    clashOf({ ...crop, _id: before?._id }, which) ??
    clashLater(crop, which) ??
    // a stored one may be dated back to its sowing, which was on the former field
    (before ? undefined : clashBefore(crop, which))
  )
}

/** What somebody puts right. */
function changedIn(before: FieldCrop, given: Partial<FieldCrop>) {
  const [was, is] = [comparable({ ...before, crops: before.crops ?? [] }), comparable(given)]
  const isOther = SOWN.filter(name => !same(is[name] ?? null, was[name] ?? null))
  const isElsewhen = dayOf(given.valid_to) !== dayOf(before.valid_to)
  return [...isOther, ...(isElsewhen ? (['valid_to'] as const) : [])].filter(name => name in given)
}

/** Two people may have written down the same crop of a field. */
const isAsStored = (given: Partial<FieldCrop>, stored: FieldCrop): boolean =>
  !changedIn(stored, given).length &&
  dayOf(given.valid_from) === dayOf(stored.valid_from) &&
  (['land_area_id', 'land_areas_group_id', 'covered_area'] as const).every(
    name => (given[name] ?? null) === (stored[name] ?? null),
  )

/** Two people may have sown one crop on a field, each on a part and on a day of his own. */
const isSownTogether = (given: Partial<FieldCrop>, { crop_id, covered_area, valid_to }: FieldCrop): boolean =>
  given.crop_id === crop_id && !covered_area && dayOf(given.valid_to) === dayOf(valid_to)

/** What somebody puts right of a crop that went on with its land holds there too; the rest may differ by now. */
function correctLater(later: readonly FieldCrop[], before: FieldCrop, given: Partial<FieldCrop>): void {
  const changed = changedIn(before, given).filter(name => name === 'valid_to' || !cameFromOthersToo(before))
  const said = Object.fromEntries(changed.map(name => [name, given[name] ?? null]))
  if (changed.length) for (const { _id } of later) FieldCropsApi.createOrUpdateFieldsCrop.here({ _id, ...said })
}

/** Whether a crop that went on with its land is said to have left it before that changed. */
const hadLeft = ({ passed_on, valid_to }: FieldCrop, given: Partial<FieldCrop>): boolean =>
  !!passed_on && !!given.valid_to && dayOf(given.valid_to) < dayOf(valid_to)

/** Who deletes a crop from one part of a divided field says that what stood beside it is there. */
function leaveLand(gone: FieldCrop): void {
  const { land_area_id = '' } = gone
  const size = Fields.findOne(owned(land_area_id))?.size ?? Infinity
  const others = FieldCrops.find(ownedWhere({ ...alive, parent_id: null, land_area_id, on_each_part: true })).fetch()
  for (const [_id, covered_area] of withLandOf(gone, others, size)) FieldCrops.update(_id, { $set: { covered_area } })
}

/** What stands on a part of a divided field, or has gone on there, says where crops are that each part has a share of. */
function makeRoomFor({ _id }: FieldCrop): void {
  const crop = FieldCrops.findOne(_id)!
  for (const each of [crop, ...wentOnAs(crop)]) makeRoomOn(each)
}

/** Varieties share one field, and three thirds of it may be written down as 34 % each. */
const MOST = 102
const tooMuch = (varieties: FieldCrop['varieties'] = []) =>
  varieties.some(({ share = 0 }) => share < 0) || varieties.reduce((sum, { share = 0 }) => sum + share, 0) > MOST

/** What a field had by its group until its land changed is its own, once it is not what the group has. */
function leaveGroup(crop: FieldCrop): void {
  const hasEnded = !!Fields.findOne(owned(crop.land_area_id ?? []))?.valid_to
  const ofGroup = hasEnded ? keptFromGroup(crop) : undefined
  if (ofGroup) sowOnFields(ofGroup)
}

export const sownAs = ({ crop_id, crop_name, fertilizer, mixture, crops, varieties, nitro }: FieldCrop) => {
  return { crop_id, crop_name, fertilizer, mixture, crops, varieties, nitro }
}

/** What is put right for a group is so on the fields that have kept it. */
function correctKept(kept: readonly FieldCrop[], before: FieldCrop): void {
  const now = FieldCrops.findOne(before._id)!
  for (const { _id, land_area_id = '', ...then } of kept) {
    // land that was there for an instant only shows where the crop went on
    if (same(then.valid_from, then.valid_to)) {
      FieldCrops.update(_id, { $set: sownAs(now) })
      continue
    }
    const valid_from = Number(then.valid_from) === Number(before.valid_from) ? now.valid_from : then.valid_from
    const [next] = laterPlaces({ land_area_id, valid_from: then.valid_from, valid_to: now.valid_to })
    // to the instant, by which the crop is found again on the land that it went on with
    const valid_to = next?.valid_from ?? now.valid_to ?? then.valid_to!
    const wasThere = valid_from < valid_to
    FieldCrops.update(_id, {
      $set: wasThere ? { ...sownAs(now), valid_from, valid_to, passed_on: !!next } : { archived: new Date() },
    })
  }
}

function removeCrop(_id: string, archived: Date): void {
  const found = FieldCrops.findOne(ownedAlive(_id))
  if (found) leaveGroup(found)
  const isAlone = !!found && isReplacedThere(found)
  const crop = found?.passed_on && !isAlone && wasJoined(found) ? comeBack(found) : found
  const later = crop && !isAlone ? wentOnAs(crop) : []
  const kept = crop ? keptByFields(crop) : []
  const stood_beside = !!crop && !!(clashOf(crop) ?? clashLater(crop))
  FieldCrops.change(ownedAlive(_id), { $set: { archived, stood_beside } })
  if (crop?.on_each_part) leaveLand(crop)
  for (const each of kept) FieldCrops.update(each._id, { $set: { archived } })
  for (const next of later) removeCrop(next._id, archived)
}

/** Writes the values; `said` is what somebody has said of the crop, wherever it stood, and maybe that a part `madeWay`. */
function changeCrop(
  crop: FieldCrop,
  said: Partial<FieldCrop>,
  values: Record<string, unknown>,
  madeWay: boolean,
): void {
  const isOver = hadLeft(crop, said)
  const isOther = !!said.crop_id && said.crop_id !== crop.crop_id
  if (changedIn(crop, said).length) leaveGroup(crop)
  // what begins later was sown after it; on a part of a field an earlier day is that of the sowing on all of it
  const [day, before] = [dayOf(said.valid_from), dayOf(crop.valid_from)]
  const former = cameFrom(crop)
  const isSameSowing = !day || day === before || (day < before && former.length === 1)
  const place = isOther ? takePlace(crop, said.crop_id!, day === before ? undefined : said.valid_from) : undefined
  if (place) values = { ...values, ...place }
  else if (isOther && isSameSowing && former.length) correctSown(crop, sownAs({ ...crop, ...values }))
  const kept = keptByFields(crop)
  if (kept.length) {
    FieldCrops.change(ownedAlive(crop._id), { $set: values })
    return correctKept(kept, crop)
  }
  if (isReplacedThere(crop)) return void FieldCrops.change(ownedAlive(crop._id), { $set: values })
  const later = wentOnAs(crop)
  const isOnOtherHectares = 'covered_area' in said && (said.covered_area ?? null) !== (crop.covered_area ?? null)
  // what stands there since may have come from several fields, and this one alone had something else; or some parts never had it
  if (later.length && (madeWay || isOnOtherHectares || ((isOver || isOther) && wasJoined(crop)))) {
    const { valid_to: last } = comeBack(crop)
    const isElsewhen = 'valid_to' in said && dayOf(said.valid_to) !== dayOf(crop.valid_to)
    const valid_to = (isElsewhen ? said.valid_to : last) ?? null
    FieldCrops.change(ownedAlive(crop._id), { $set: { ...values, valid_to } })
    return goOnWithLand([FieldCrops.findOne(crop._id)!])
  }
  const isLaterToo = !crop.passed_on && !isEnteredAnew(crop)
  FieldCrops.change(ownedAlive(crop._id), { $set: { ...values, ...(isOver && { passed_on: false }) } })
  if (isLaterToo) goOnWithLand([FieldCrops.findOne(crop._id)!])
  else if (isOver) for (const next of later) removeCrop(next._id, new Date())
  else correctLater(later, crop, said)
}

/** What somebody says of a crop, and of its hectares that have made way, with those that colleagues have told since he was asked. */
function withEndedParts(
  { ended, ended_before, ...sent }: Omit<SentCrop, 'before' | 'alone' | 'part' | 'crop_name'>,
  madeWay: readonly FieldCrop[],
  crop: FieldCrop | undefined,
) {
  const [told, seen] = [ended, ended_before].map(parts => parts && tidy(() => EndedParts.clean({ parts })).parts)
  const parts = told && seen ? withOthers(told, seen, madeWay) : told
  const ofOthers = round(sumOfHectares(parts) - sumOfHectares(told), 2)
  if (!ofOthers) return { ...sent, parts }
  const all = sent.covered_area ?? Fields.findOne(crop?.land_area_id ?? '')?.size ?? 0
  return { ...sent, parts, covered_area: round(all - ofOthers, 2) }
}

function saveCrop({ before, alone, part, crop_name, known_as, ...values }: SentCrop): void {
  const _id = values._id ? ownRecord(values._id) : undefined
  const asked = { ...values, _id }
  const crop = _id ? FieldCrops.findOne(ownedAlive(_id)) : undefined
  if (_id && !crop) throw new Failure(404, 'common.notFound')
  const madeWay = crop ? endedPartsOf(crop) : []
  const { parts, ...sent } = withEndedParts(asked, madeWay, crop)
  const said = tidy(() =>
    crop ? CropChange.partial().clean(sent, { insert: false, clearing: true }) : CropChange.clean(sent),
  ) as Partial<FieldCrop>
  if (crop)
    unchangedSince(
      // forms know no difference between an empty list and none
      comparable({ ...crop, crops: crop.crops ?? [], varieties: crop.varieties ?? [] }),
      before && comparable(before),
      comparable(said),
    )
  // what went on has its end on its new land
  const given = crop?.passed_on && !hadLeft(crop, said) ? { ...said, valid_to: crop.valid_to } : said

  const nitro = { ...crop?.nitro, ...given.nitro }
  const whole = tidy(() => CropChange.clean({ ...crop, ...given, nitro }))
  // what a deleted group has grown can still be corrected
  const isSameGroup = !!crop && whole.land_areas_group_id === crop.land_areas_group_id
  mustBeOwn(whole.land_area_id, isSameGroup ? undefined : whole.land_areas_group_id)
  if (given.varieties && tooMuch(given.varieties)) throw new Failure(400, 'fields.crop.tooManyShares')
  const clash = alone && !whole.parent_id ? clashAt(whole, crop, !!said.covered_area) : undefined
  if (clash && !crop && (isAsStored(whole, clash) || (part && isSownTogether(whole, clash)))) return
  // it was sown beside the other one, and is recorded on its own part
  if (clash && !crop && part && !said.covered_area)
    return void FieldCropsApi.createOrUpdateFieldsCrop.here({ ...sent, alone, crop_name, covered_area: part })
  if (clash) throw takenBy(clash)

  const named = {
    ...(given.crop_id && { crop_name: nameOfCrop(given.crop_id, crop, crop_name) }),
    ...mixedIn(given, whole, crop),
  }
  if (crop) {
    changeCrop(crop, said, { ...byAnswers(given), ...named }, !!parts)
    if (parts) endOnParts(FieldCrops.findOne(crop._id)!, madeWay, parts)
    if ('covered_area' in said && (said.covered_area ?? null) !== (crop.covered_area ?? null))
      takeRoomOf(FieldCrops.findOne(crop._id)!)
    return makeRoomFor(crop)
  }
  const then = placesThen(whole)
  if (then.length) {
    for (const place of then) FieldCropsApi.createOrUpdateFieldsCrop.here({ ...sent, crop_name, ...place })
    return
  }
  const again = sharedBefore(whole)
  if (again) {
    FieldCrops.update(again._id, { $set: { archived: null } })
    return shareOut(again)
  }
  mustHaveRoom(whole)
  const grown = FieldCrops.findOne(FieldCrops.insert({ ...whole, ...named, ...(known_as && { _id: known_as }) }))!
  if (parts) endOnParts(grown, [], parts)
  goOnWithLand([grown])
  takeRoomOf(grown)
  makeRoomFor(grown)
}

/** A crop that is saved, or deleted. */
export type RecordedCrop = { save: SentCrop } | { remove: { _id?: string | undefined; crop_id?: string | undefined } }

/** A crop that is recorded anew in place of one that is gone from its field. */
function withFormerId(change: RecordedCrop, gone: FieldCrop[] = []): RecordedCrop {
  if (!('save' in change) || change.save._id) return change
  const i = gone.findIndex(({ land_area_id }) => land_area_id === change.save.land_area_id)
  const [former] = i < 0 ? [] : gone.splice(i, 1)
  return { save: { ...change.save, known_as: former?._id } }
}

/** As a part of what runs already. */
export function recordCrop(change: RecordedCrop): void {
  if ('save' in change) FieldCropsApi.createOrUpdateFieldsCrop.here(change.save)
  else FieldCropsApi.removeFieldsCrop.here(change.remove)
}

export const FieldCropsApi = {
  PUB: {
    /** Of a field, of several, of a group, or all. */
    FIELDS_ALL: publication('Orvana_FieldCrops_FieldsAll', {
      args: [idOrIds().optional(), text().optional()],
      may: SEE_FIELDS,
    }),
    /** Those of a day, or with `since` all that have not ended before. */
    FIELDS_ALL_LIST: publication('Orvana_FieldCrops_FieldsAllList', {
      args: [idOrIds().optional(), text().optional(), date().optional(), date().optional()],
      may: SEE_FIELDS,
    }),
    ONE_BY_ID: publication('Orvana_FieldCrops_OneById', { args: [text()], may: SEE_FIELDS }),
    /** Of a period, else of this year. */
    ALL_FOR_CROPS: publication('Orvana_FieldCrops_AllForCrops', {
      args: [record({ from: date(), to: date() }).period('from', 'to').optional()],
      may: SEE_FIELDS,
    }),
  },

  /** Of a crop that is stored the changes suffice: null empties a field, and what is absent stays. */
  createOrUpdateFieldsCrop: method('Orvana_FieldCrops_SubmitFieldsCrop', {
    args: [free<SentCrop>()],
    may: EDIT_CROPS,
    refused: Refusals.editCrops,
    run: saveCrop,
  }),

  removeFieldsCrop: method('Orvana_FieldCrops_RemoveFieldsCrop', {
    /** What grew there when somebody was asked: a colleague may have put the crop right meanwhile. */
    args: [record({ _id: text().optional(), crop_id: text().optional() })],
    may: EDIT_CROPS,
    refused: Refusals.edit,
    run({ _id: asked, crop_id }) {
      const _id = asked && ownRecord(asked)
      const known = _id && crop_id ? FieldCrops.findOne(ownedAlive(_id)) : undefined
      if (known && known.crop_id !== crop_id) throw new Failure('common.changedMeanwhile')
      // whoever was asked too may have removed it
      if (_id && (known || !crop_id)) removeCrop(_id, new Date())
    },
  }),

  /**
   * What the crops need because of a sowing: all of it is recorded, or nothing. One that is put right or deleted may be `taken_back` by the
   * name that it had: first all crops that were changed for it are as they were before.
   */
  recordForSowing: method('Orvana_FieldCrops_RecordForSowing', {
    args: [
      record({
        for_sowing: list(text()).max(2),
        taken_back: text().optional(),
        changes: list(free<RecordedCrop>()).max(2000),
      }),
    ],
    may: EDIT_CROPS,
    refused: Refusals.edit,
    run({ for_sowing, taken_back, changes }) {
      // how the crops were before it the server alone knows, and the device keeps what it couldn't try
      if (taken_back && currentCaller().isSimulation) throw new Failure('common.onlyOnServer')
      const gone = taken_back ? asBeforeSowing(taken_back) : []
      // a colleague may have deleted it meanwhile
      if (!gone && changes.length) throw new Failure('common.changedMeanwhile')
      forSowing(for_sowing, () => changes.map(change => withFormerId(change, gone)).forEach(recordCrop))
    },
  }),

  /** A crop that the field has already in a part of the range. */
  hasCrop: method('Orvana_FieldCrops_HasCrop', {
    args: [CropPlace],
    may: SEE_FIELDS,
    refused: Refusals.signIn,
    run: (crop): FieldCrop | undefined => clashOf(crop),
  }),

  /** The crop of a field in a range, in spite of the name. */
  getFieldCropsByDate: method('Orvana_FieldCrops_GetFieldCrop', {
    args: [inRange],
    clean: true,
    ...reading,
    gives: as<FieldCrop | null>(),
  }),
  getFieldCropsByDateAndField: method('Orvana_FieldCrops_GetFieldCrops', {
    args: [inRange],
    clean: true,
    ...reading,
    gives: as<FieldCrop[]>(),
  }),
  /** Every crop that the farm's fields have ever had. */
  getFieldCropsOptions: method('Orvana_FieldCrops_GetExistFieldCropOptions', {
    args: [],
    ...reading,
    on: 'reader',
    gives: as<CropOption[]>(),
  }),
}

export interface CropOption {
  label: string
  value: string
  crop_id: string
  land_areas_id: string[]
}

/** Asked for by their names alone. */
export const cropQuestions = {
  byDate: method('Orvana_FieldCrops_GetFieldCropsByDate', {
    args: [record({ dateFrom: date(), dateTo: date() })],
    clean: true,
    ...reading,
    gives: as<FieldCrop[]>(),
  }),
  /** The crops that grow now, each once. */
  options: method('Orvana_FieldCrops_GetFieldCropOptions', {
    // callers send an empty object along
    args: [record({}).open().optional()],
    ...reading,
    gives: as<{ crop_name: string | undefined; crop_id: string }[]>(),
  }),
  coverages: method('Orvana_FieldCrops_GetCropsCoverages', {
    args: [
      record({
        season: season().optional(),
        validIn: date().optional(),
        customer_cid: text().optional(),
        cultures: list(text()).optional(),
        cadastral_area: text().optional(),
      }),
    ],
    clean: true,
    ...reading,
    on: 'reader',
    gives: as<CropsCoverages>(),
  }),
}

/** How much land each crop of a season has. */
export interface CropsCoverages {
  crops: CropCoverage[]
  /** Fields with a crop, each counted once however many it had, and their hectares. */
  fields_sum: number
  land_area_ha_sum: number
  /** All fields of the season, those without a crop too. Lists of the day lack what was given up since its harvest. */
  farm: LandSummed & { given_up: LandSummed }
}
interface LandSummed {
  fields_sum: number
  land_area_ha: number
}
export interface CropCoverage {
  crop_id: string
  crop_name: string | undefined
  crop_group_name: string | undefined
  fields_sum: number
  land_area_ha: number
  land_areas: { _id: string; name: string | undefined; size: number; land_area: object }[]
}

/** Gives a field its crop of today: changes the one it has, or begins this year's. */
export const updateLandAreaCrop = method('Kelmora_Eagri_UpdateLandAreaCrop', {
  args: [record({ _id: text(), crop_id: text() })],
  may: EDIT_CROPS,
  refused: Refusals.editCrops,
  run({ _id, crop_id }) {
    mustBeOwn(_id, undefined)
    const own = ownedWhere({ ...alive, parent_id: null, land_area_id: _id, ...validAt(new Date()) })
    // of several side by side the page names one
    const crop = namingField(_id, FieldCrops.find(own).fetch())
    const changed = crop ? { _id: crop._id } : FieldCrops.createNew(_id)
    FieldCropsApi.createOrUpdateFieldsCrop.here({ ...changed, crop_id })
  },
})
