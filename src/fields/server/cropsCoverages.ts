import { Activities, type Activity } from '../../activities/data/activityRecords.ts'
import { all, live } from '../../activities/data/filterQuery.ts'
import { confirmed, notPlanned } from '../../activities/data/finderQueries.ts'
import { instantAt, yearOf } from '../../core/data/clock.ts'
import { dayOf } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { wasHarvestedBefore } from '../../crops/data/annualCrops.ts'
import { asEntered, shareLeft } from '../../crops/data/enteredCrops.ts'
import { addUnder, currentCaller, ownedWhere } from '../../platform/data.ts'
import { partOfSowings } from '../../reports/data/sownPart.ts'
import { FieldCrops } from '../data/cropRecords.ts'
import { countsInReport } from '../data/cropReports.ts'
import type { CropCoverage, CropsCoverages } from '../data/fieldCrops.ts'
import { isGivenUpBefore, successorsOf } from '../data/endedFields.ts'
import { createQueryFromUserFilters, type UserFilters } from '../data/fieldFilters.ts'
import { type Field, Fields } from '../data/fields.ts'
import { type CropOnField, cropsOnFields } from '../data/grownCrops.ts'
import { hectaresOn } from '../data/pastLand.ts'
import { mayBeOtherLand } from '../data/sizeChange.ts'
import { alive, overlapping } from '../data/validity.ts'

const SHOWN = {
  previous_field_id: 1,
  joined_into: 1,
  returned: 1,
  name: 1,
  size: 1,
  parcel: 1,
  can_update: 1,
  created: 1,
  valid_from: 1,
  valid_to: 1,
  'land_area.ZKOD': 1,
  'land_area.CTVEREC': 1,
  'land_area.KULTURA': 1,
  'land_area.district': 1,
} as const

/** Leases of farmland run to the end of September: what is given up or taken over later has been harvested as it was. */
const harvestedBy = (year: number) => instantAt(year, 10, 1)

/** The crops of a season with their land; one sown in autumn belongs to the year of its harvest. */
export function cropsCoverages({ season, ...filters }: UserFilters & { season?: number | undefined }): CropsCoverages {
  const { userId } = currentCaller()
  const year = season ?? yearOf(filters.validIn)
  const [from, to] = [instantAt(year, 1), instantAt(year, 12, 31, 23, 59, 59, 999)]
  const fields = new Map(
    Fields.find(createQueryFromUserFilters(filters, userId, undefined, overlapping(from, to)), { fields: SHOWN })
      .fetch()
      .map(field => [field._id, field]),
  )
  const entered = FieldCrops.find(ownedWhere({ ...alive, parent_id: null, ...overlapping(from, to) })).frozen()
  const grownThen = cropsOnFields(entered, fields, dayOf(to)).filter(
    // one that was passed on goes on growing, and its harvest may be next year's
    crop =>
      countsInReport(crop, from, to) && (!crop.passed_on || countsInReport({ ...crop, valid_to: null }, from, to)),
  )
  const counted = grownThen
    .map(crop => ({ ...crop, ...begunOn(crop, grownThen, fields) }))
    .filter(crop => !wasHarvestedBefore(year, crop))
  const crops = onLandOfHarvest(counted, fields, year, to)

  const coverages = new Map<string, Pick<CropCoverage, 'crop_id' | 'crop_name'> & { land: Map<string, Grown> }>()
  const grown = new Map<string, Grown>()
  const sowingsOn = sowingsBetween(instantAt(year - 1, 1), to)
  const standing = new Map<string, Standing[]>()
  /** A crop's hectares, with all that its field had, and what there was room for. */
  function standOf(crop: CropOnField) {
    const { covered_area } = crop
    const field = fields.get(crop.land_area_id)
    if (!field || isGivenUpBefore(year, field)) return undefined
    const whole = hectaresOn(field, dayOfHarvest(crop, field, year)) ?? 0
    const onField = counted.filter(other => other.land_area_id === field._id)
    const room = whole * shareLeft(crop, onField, field, whole)
    // of what was entered for a part, the field may have less by now
    const part = asEntered(crop, field).isOnWhole ? room : Math.min(covered_area ?? room, room)
    // what came with its land was sown on what that was before
    const sown = crop.valid_from < field.valid_from ? undefined : partOfSowings(crop, field, sowingsOn(field._id))
    return { crop, field, whole, room, size: whole ? Math.min(part, whole * (sown ?? 1)) : (covered_area ?? 0) }
  }
  for (const stand of crops.flatMap(crop => standOf(crop) ?? [])) {
    const { field, whole, room, size } = stand
    const { crop_id, crop_name } = stand.crop
    const coverage = coverages.get(crop_id) ?? { crop_id, crop_name, land: new Map<string, Grown>() }
    coverages.set(crop_id, coverage)
    // entered twice, also once for the field and once for its group, a crop has no more than there is room for
    const before = coverage.land.get(field._id)?.size ?? 0
    coverage.land.set(field._id, { field, size: Math.min(before + size, Math.max(before, size, room)) })
    grown.set(field._id, { field, size: Math.max(whole, grown.get(field._id)?.size ?? 0) })
    addUnder(standing, field._id, stand)
  }
  // barley that stands until winter goes on with a field that was joined in autumn; the rape beside it was harvested before that
  const untilJoined = counted.filter(({ passed_on, crop_id, land_area_id }) => {
    const joined = passed_on && fields.get(land_area_id)?.joined_into
    return !!joined && crops.some(next => next.land_area_id === joined && next.crop_id === crop_id)
  })
  for (const stand of untilJoined.flatMap(crop => standOf(crop) ?? [])) addUnder(standing, stand.field._id, stand)
  for (const stand of wentOnWithParts(counted, crops, standing)) addUnder(standing, stand.field._id, stand)
  const covered = [...standing.values()].map(stands => {
    const { field } = stands[0]!
    return { field, size: Math.min(mostAtOnce(stands), Math.max(...stands.map(({ whole }) => whole))) }
  })
  const landOf = (land: Iterable<Grown>) => atOneTime([...land], id => fields.get(id))
  const byCrop = [...coverages.values()].map(({ land, ...crop }): CropCoverage => {
    const places = landOf(land.values())
    return {
      ...crop,
      crop_group_name: undefined,
      fields_sum: places.length,
      land_area_ha: hectaresOf(places),
      land_areas: places.map(({ field: { _id, name, land_area = {} }, size }) => ({ _id, name, size, land_area })),
    }
  })
  const all = landOf(grown.values())
  const day = filters.validIn ?? new Date()
  const there = [...fields.values()]
    .filter(({ valid_from, valid_to }) => valid_from <= day && !(valid_to && valid_to < day))
    .map(field => grown.get(field._id) ?? { field, size: hectaresOn(field, day) ?? 0 })
  const givenUp = all.filter(
    ({ field: { _id, valid_to } }) => valid_to && valid_to < day && !successorsOf(fields.get(_id)!).length,
  )
  // what was divided or joined in the season counts as what the list of the day has
  const planted = there.filter(({ field: { _id, previous_field_id = '', joined_into = '' } }) =>
    [_id, previous_field_id, joined_into].some(id => grown.has(id)),
  )
  return {
    crops: byCrop.sort((one, other) => other.land_area_ha - one.land_area_ha),
    fields_sum: landOfFarm(all, planted, id => fields.get(id)).fields_sum,
    land_area_ha_sum: hectaresOf(landOf(covered)),
    farm: {
      ...landOfFarm(all, there, id => fields.get(id)),
      given_up: { fields_sum: givenUp.length, land_area_ha: hectaresOf(givenUp) },
    },
  }
}

/** What was sown on each field in a time. */
function sowingsBetween(from: Date, to: Date): (fieldId: string) => readonly Activity[] {
  const sown = all(
    { activity_type: ActivityType.PLANTING, from_date: { $gte: from, $lte: to } },
    live,
    confirmed,
    notPlanned,
  )
  const sowings = new Map<string, Activity[]>()
  for (const sowing of Activities.find(ownedWhere(sown)).frozen())
    for (const id of new Set(sowing.land_areas?.map(area => area.land_area_id))) addUnder(sowings, id, sowing)
  return id => sowings.get(id) ?? []
}

/** All land of a season: that of a day, and of each piece no less than what had a crop, which may have been given up since. */
function landOfFarm(grown: readonly Grown[], there: readonly Grown[], fieldOf: FieldOf) {
  const [cropped, onDay] = [byPiece(grown, fieldOf), byPiece(there, fieldOf)]
  const farm = { fields_sum: 0, land_area_ha: 0 }
  for (const piece of new Set([...cropped.keys(), ...onDay.keys()])) {
    const land = [cropped, onDay].map(pieces => pieces.get(piece) ?? [])
    farm.fields_sum += Math.max(...land.map(({ length }) => length))
    farm.land_area_ha += Math.max(...land.map(hectaresOf))
  }
  return farm
}

interface Standing {
  crop: CropOnField
  field: CoveredField
  /** All that the field had. */
  whole: number
  size: number
}

/**
 * Crops that went on with the parts of a field on which another one was harvested before: they had stood side by side there, so the
 * old field had the hectares of both.
 */
function wentOnWithParts(
  grown: readonly CropOnField[],
  crops: readonly CropOnField[],
  standing: ReadonlyMap<string, readonly Standing[]>,
): Standing[] {
  return grown.flatMap(crop => {
    const [harvested] = standing.get(crop.land_area_id) ?? []
    if (!harvested || !crop.passed_on || crops.includes(crop)) return []
    const size = [...standing.values()]
      .flat()
      .filter(next => next.field.previous_field_id === crop.land_area_id && next.crop.crop_id === crop.crop_id)
      .reduce((sum, next) => sum + next.size, 0)
    return size ? [{ ...harvested, crop, size }] : []
  })
}

/** Hectares that have crops, where these stand on parts of a field and the rest is bare. */
const mostAtOnce = (crops: readonly Standing[]): number =>
  Math.max(
    ...crops.map(({ crop: { valid_from: day } }) =>
      crops
        .filter(({ crop: { valid_from, valid_to } }) => valid_from <= day && (!valid_to || valid_to >= day))
        .reduce((sum, { size }) => sum + size, 0),
    ),
  )

type CoveredField = Pick<
  Field,
  | '_id'
  | 'name'
  | 'size'
  | 'parcel'
  | 'can_update'
  | 'land_area'
  | 'previous_field_id'
  | 'joined_into'
  | 'valid_from'
  | 'valid_to'
>
type Known = ReadonlyMap<string, CoveredField>
interface Grown {
  field: CoveredField
  size: number
}
const hectaresOf = (land: readonly Grown[]) => land.reduce((sum, { size }) => sum + size, 0)

/** Since when a crop has grown, maybe on what its field was divided or joined from. */
function begunOn(
  crop: CropOnField,
  crops: readonly CropOnField[],
  fields: Known,
): Pick<CropOnField, 'valid_from' | 'show_first_year_in_report'> {
  const field = fields.get(crop.land_area_id)
  const isFormer = ({ passed_on, crop_id, land_area_id }: CropOnField) =>
    !!passed_on &&
    crop_id === crop.crop_id &&
    (land_area_id === field?.previous_field_id || fields.get(land_area_id)?.joined_into === crop.land_area_id)
  const former = field && crop.valid_from <= field.valid_from && crops.find(isFormer)
  if (former) return begunOn(former, crops, fields)
  const { valid_from, show_first_year_in_report } = crop
  return { valid_from, show_first_year_in_report }
}

/** The day whose hectares count for a crop. Many are entered for the whole year and leave the field in summer. */
function dayOfHarvest(crop: CropOnField, field: CoveredField, year: number): Date {
  const last = Math.min(...[harvestedBy(year), crop.valid_to, field.valid_to].flatMap(at => (at ? Number(at) - 1 : [])))
  return new Date(Math.max(last, Number(crop.valid_from), Number(field.valid_from)))
}

/**
 * Of a crop that grew on through a division its new land counts, where it is harvested. Where that is less or more land only
 * since the harvest, the old field counts.
 */
function onLandOfHarvest(crops: readonly CropOnField[], fields: Known, year: number, to: Date): readonly CropOnField[] {
  /** What fields were in this harvest, by the ids of those that they are since. */
  const before = new Map<string, string>()
  for (const { _id, previous_field_id = '', valid_from } of fields.values()) {
    const former = fields.get(previous_field_id)
    if (!former || valid_from < harvestedBy(year) || valid_from > to) continue
    const parts = [...fields.values()].filter(field => field.previous_field_id === former._id)
    const hectares = parts.reduce((sum, { size = 0 }) => sum + size, 0)
    if (mayBeOtherLand(former.size ?? 0, hectares)) before.set(_id, former._id)
  }
  /** Not so what was deleted from the new land: that was never there. */
  const grewOn = ({ crop_id, land_area_id }: CropOnField) =>
    crops.some(next => next.crop_id === crop_id && before.get(next.land_area_id) === land_area_id)
  const grewBefore = ({ crop_id, land_area_id }: CropOnField) =>
    crops.some(crop => crop.passed_on && crop.crop_id === crop_id && crop.land_area_id === before.get(land_area_id))
  return crops.filter(crop => {
    if (crop.passed_on && crop.valid_to! <= to) return grewOn(crop)
    const field = fields.get(crop.land_area_id)
    // clover of former years may have made way as soon as it came with its land
    if (field && Number(crop.valid_to) === Number(field.valid_from)) return false
    return !(field && crop.valid_from <= field.valid_from && grewBefore(crop))
  })
}

type FieldOf = (id: string) => CoveredField | undefined

/** By the soil block that it is on, or the field that was drawn beside them. */
function byPiece(land: readonly Grown[], fieldOf: FieldOf): Map<string, Grown[]> {
  const pieces = new Map<string, Grown[]>()
  for (const grown of land) {
    let whole = grown.field
    for (let former; (former = fieldOf(whole.previous_field_id ?? ''));) whole = former
    const { ZKOD, CTVEREC } = whole.land_area ?? {}
    addUnder(pieces, ZKOD ? `${ZKOD} ${CTVEREC}` : whole._id, grown)
  }
  return pieces
}

/**
 * Land that was divided or merged in the season is there as what it was and as what it became. Of each piece the most counts
 * that there was at one time.
 */
function atOneTime(land: readonly Grown[], fieldOf: FieldOf): Grown[] {
  const counted = new Set(land.map(({ field }) => field._id))
  /** Parts have been there as long as what they were made of, unless that counts itself. */
  function beginOf({ previous_field_id = '', valid_from }: CoveredField): Date {
    const former = fieldOf(previous_field_id)
    return former && !counted.has(former._id) ? beginOf(former) : valid_from
  }
  return [...byPiece(land, fieldOf).values()].flatMap(piece => {
    const begins = piece.map(({ field }) => beginOf(field))
    const times = begins.map(at =>
      piece.filter(({ field: { valid_to } }, i) => begins[i]! <= at && !(valid_to && valid_to <= at)),
    )
    return times.reduce((most, each) => (hectaresOf(each) > hectaresOf(most) ? each : most))
  })
}
