import { addDays, type Day, dayOf, startOfDay } from '../../core/data/dates.ts'
import { ALWAYS } from '../../crops/data/harvests.ts'
import type { FieldCrop } from './cropRecords.ts'
import type { Field } from './fieldRecords.ts'
import { withUseOn } from './landUses.ts'
import type { FormerBlock, LandArea, Parcel, ParcelVersion } from './schemas/fields.ts'
import { isMeasuredAlike, mayBeOtherLand } from './sizeChange.ts'

type Measured = Pick<Field, 'parcel' | 'size' | 'can_update'>

/** What was measured since when. Hectares that differ from the last of these are the farmer's own, and of no known day. */
function versionsOf({ parcel, size, can_update }: Measured): readonly ParcelVersion[] {
  const versions = parcel?.PARCELAVERZE ?? []
  return can_update || Number(versions.at(-1)?.VYMERA) === size ? versions : []
}

/**
 * What a field had on a past day: land is measured anew now and then, and work is counted on what was there. Work that is
 * written down for a day before the field began counts on what that began with.
 */
export function hectaresOn(field: Measured, day: Date): number | undefined {
  const asked = dayOf(day)
  const versions = versionsOf(field)
  const version = versions
    .filter(({ PARCELAVERZEOD: from, PARCELAVERZEDO: to }) => dayOf(from) <= asked && (!to || dayOf(to) >= asked))
    .at(-1)
  const [first] = versions
  const isBefore = !!first && asked < dayOf(first.PARCELAVERZEOD)
  return Number((isBefore ? first : version)?.VYMERA) || field.size
}

/** What a field has got since, or is measured to have now, did not come from the one before it. */
export const hectaresAtFirst = (field: Measured & Pick<Field, 'valid_from'>) => hectaresOn(field, field.valid_from)

/** Since when a field has other hectares than it was said to have `before`; nothing where these were wrong all the time. */
export function otherSince(before: Measured, now: Measured): Date | undefined {
  const isOtherOn = (day: Date) => hectaresOn(before, day) !== hectaresOn(now, day)
  const [first, ...later] = versionsOf(now).map(({ PARCELAVERZEOD }) => startOfDay(PARCELAVERZEOD ?? ALWAYS.from))
  return !first || isOtherOn(first) ? undefined : later.find(isOtherOn)
}

/** Whether so many hectares have been the whole field at some time. */
export const wasAll = (field: Measured, hectares: number): boolean =>
  [field.size, ...versionsOf(field).map(({ VYMERA }) => Number(VYMERA))].some(
    size => !!size && !mayBeOtherLand(size, hectares),
  )

/**
 * A field keeps the hectares that it had: its block may have had other ones, with more fields or before it was joined from
 * others. Since its own last version it goes with its block.
 */
export function withPast(parcel: Parcel, before: Parcel | undefined): Parcel {
  const known = before?.PARCELAVERZE ?? []
  const until = dayOf(known.at(-1)?.PARCELAVERZEOD)
  const { PARCELAVERZE: versions = [] } = parcel
  const later = versions.filter(({ PARCELAVERZEOD }, i) => i === versions.length - 1 || dayOf(PARCELAVERZEOD) > until)
  const began = dayOf(later[0]?.PARCELAVERZEOD)
  const earlier = known.filter(({ PARCELAVERZEOD }) => dayOf(PARCELAVERZEOD) < began)
  const former = earlier.pop()
  if (!former) return parcel
  const ended = { ...former, PARCELAVERZEDO: dayOf(addDays(startOfDay(began), -1)) }
  return { ...parcel, PARCELAVERZE: [...earlier, ended, ...later] }
}

/**
 * A field as the farmer has measured it himself, since a day or because its hectares were wrong. Wrong they were for as long as
 * the registry has measured the same land; what it had before stays. What differs no more than two measurings do has put
 * nothing right, and holds from now on.
 */
export function measuredByFarmer(field: Measured, size: number, since?: Date) {
  // what its block has given away is no more his than he says
  const own = { size, can_update: false, whole: null }
  const registered = ({ registered, VYMERA }: ParcelVersion) => registered ?? VYMERA
  const known = versionsOf(field)
  // until that day he had what he says himself, whatever the registry has measured
  function ownBefore(): ParcelVersion {
    const stored = field.parcel?.PARCELAVERZE?.at(-1)
    return { ...stored, PARCELAVERZEOD: ALWAYS.from, VYMERA: field.size, registered: stored && registered(stored) }
  }
  const versions = known.length || !since ? known : [ownBefore()]
  const last = versions.at(-1)
  if (!last) return own
  const measured = (version: ParcelVersion) => ({ ...version, VYMERA: size, registered: registered(version) })
  if (since || !mayBeOtherLand(field.size ?? 0, size)) {
    const version = { ...measured(last), PARCELAVERZEOD: dayOf(since ?? new Date()), PARCELAVERZEDO: null }
    return { ...own, parcel: withPast({ ...field.parcel, PARCELAVERZE: [version] }, { PARCELAVERZE: [...versions] }) }
  }
  const isSameLand = (version: ParcelVersion) =>
    version === last || !mayBeOtherLand(Number(registered(last)), Number(registered(version)))
  const corrected = versions.map(version => (isSameLand(version) ? measured(version) : version))
  return { ...own, parcel: { ...field.parcel, PARCELAVERZE: corrected } }
}

/** The field with the hectares of a day, for lists of that day. */
export function fieldOn<F extends Parameters<typeof hectaresOn>[0]>(field: F, day: Date): F {
  const size = hectaresOn(field, day)
  if (size === undefined || size === field.size) return field
  // documents carry functions, which a plain copy would lose
  return Object.assign(Object.create(Object.getPrototypeOf(field) as object) as F, field, { size })
}

interface WorkOnFields {
  land_areas?:
    | readonly { land_area_id?: string | null; covered_area?: number | null; full_area?: number | null }[]
    | null
    | undefined
}

/**
 * What a field had for a finished work, given what is known of its hectares on that day. Nobody keeps what a farmer's own
 * measure was before he corrected it or drew the field anew, but the work has noted it, and the land that was worked has been
 * there.
 */
export function hectaresForWork(
  { _id, can_update }: Pick<Field, '_id' | 'can_update'>,
  { land_areas }: WorkOnFields,
  known: number | undefined,
): number | undefined {
  const places = (land_areas ?? []).filter(({ land_area_id }) => land_area_id === _id)
  const noted = !can_update && places[0]?.full_area
  const worked = places.reduce((sum, { covered_area }) => sum + (Number(covered_area) || 0), 0)
  const hectares = noted || known
  return hectares && Math.max(hectares, worked)
}

/**
 * Whether a work of the day has noted hectares of its field that were a mistake, as is known `now`. What was done on all of the
 * field still is, also in several goes where two measurings differ by a little.
 */
export function hasNotedWrong(
  { covered_area = 0, full_area = 0 }: { covered_area?: number | undefined; full_area?: number | undefined },
  day: Date,
  before: Measured,
  now: Measured,
): boolean {
  const [had = 0, has = 0] = [before, now].map(field => hectaresOn(field, day))
  const isPart = mayBeOtherLand(full_area, covered_area)
  return isPart && isMeasuredAlike(full_area, had) && !isMeasuredAlike(full_area, has)
}

/** Whether two fields lie on one soil block: its code is its own only within a square of the register's map. */
export const areOnOneBlock = (
  { land_area: one }: Readonly<Pick<Field, 'land_area'>>,
  { land_area: other }: Readonly<Pick<Field, 'land_area'>>,
): boolean => !!one?.ZKOD && one.ZKOD === other?.ZKOD && one.CTVEREC === other.CTVEREC

export type OnBlock = Pick<Field, 'land_area' | 'former_blocks' | 'former_users'>

/** Whose a field was on a day, if its land has passed to another firm since. */
export const formerUserOn = ({ former_users = [] }: Pick<Field, 'former_users'>, day: Day): LandArea['UZIVATEL'] =>
  former_users.find(({ until }) => !!until && day <= until)?.UZIVATEL

/**
 * The block that the registry had a field on, and for whom: inspectors hold record books against the register of their year.
 */
export function blockOn({ land_area, former_blocks = [], former_users }: OnBlock, day: Day): LandArea | undefined {
  const former = former_blocks.find(({ PLATNOSTDO }) => day <= PLATNOSTDO)
  const UZIVATEL = formerUserOn({ former_users }, day)
  return former || UZIVATEL ? { ...land_area, ...former, ...(UZIVATEL && { UZIVATEL }) } : land_area
}

/** The field as the registry had its land on a day: on which block, and `used` for what, maybe by a later harvest. */
export const registeredOn = <F extends OnBlock>(field: F, day: Day, used = day): F =>
  withUseOn({ ...field, land_area: blockOn(field, day) }, used)

/** Whether the registry names two firms. One may have been renamed, and files may know it by its name alone. */
export function areTwoFirms(one: LandArea['UZIVATEL'] = {}, other: LandArea['UZIVATEL'] = {}): boolean {
  const known = (['IDUZIVATELE', 'IC'] as const).filter(key => one[key] && other[key])
  return !!known.length && known.every(key => one[key] !== other[key])
}

/**
 * What a field keeps of its block when the registry has another one there, the same by another code, or for another firm: until
 * that was `made`, if this is known.
 */
export function leavingBlock(
  { land_area: former = {}, former_blocks = [], former_users = [] }: OnBlock,
  { ZKOD: code, CTVEREC: square, PLATNOSTOD: since, UZIVATEL: user }: LandArea,
  made?: Date,
): Pick<Field, 'former_blocks' | 'former_users'> {
  const { IDDPB, ZKOD, CTVEREC, VYMERA, PLATNOSTOD, UZIVATEL } = former
  // one that is said to have been there all the time is news today
  const began = made ?? (since && dayOf(since) > dayOf(PLATNOSTOD) ? startOfDay(since) : new Date())
  const until = dayOf(addDays(began, -1))
  const isLeft = !!ZKOD && (ZKOD !== code || CTVEREC !== square)
  const block: FormerBlock = { IDDPB, ZKOD, CTVEREC, VYMERA, PLATNOSTOD, PLATNOSTDO: until }
  return {
    ...(isLeft && { former_blocks: [...former_blocks, block] }),
    ...(UZIVATEL && areTwoFirms(UZIVATEL, user) && { former_users: [...former_users, { UZIVATEL, until }] }),
    ...(UZIVATEL && isRenamed(UZIVATEL, user, former_users) && { former_users: [...former_users, { UZIVATEL }] }),
  }
}

/** Whether a firm has a new name. Filters that were kept may know it by the one before, which is noted once. */
const isRenamed = (
  { IC, OBCHODNIJMENO: name }: NonNullable<LandArea['UZIVATEL']>,
  user: LandArea['UZIVATEL'],
  known: NonNullable<Field['former_users']>,
): boolean =>
  !!IC &&
  IC === user?.IC &&
  !!name &&
  name !== user.OBCHODNIJMENO &&
  !known.some(({ UZIVATEL }) => UZIVATEL.OBCHODNIJMENO === name)

/** A crop as it was by a day, with its hectares of then: what stands for years has others once its field does. */
export function asMeasuredOn<C extends Readonly<FieldCrop>>(crop: C, day: Date): C {
  const { covered_area, valid_to, measured } = crop
  const then = measured?.find(({ until }) => day <= until)
  if (!then || !covered_area) return crop
  return { ...crop, covered_area: covered_area * then.times, valid_to: valid_to && valid_to < day ? valid_to : day }
}
