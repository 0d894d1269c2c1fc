import { dayOf, type Day, localInstant } from '../../core/data/dates.ts'
import { Nitro2016 } from '../../core/data/nitrateLimits.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/cropRecords.ts'
import { type Field, Fields } from '../../fields/data/fieldRecords.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import { alive, overlapping } from '../../fields/data/validity.ts'
import { owned, ownedWhere, type Selector } from '../../platform/data.ts'
import { inOrder, type Work } from '../data/commonRows.ts'
import { type Entered, lastDayOf } from '../data/cropEnds.ts'
import { falls, type Harvest, harvestsOf, latest, yearIn } from '../data/harvests.ts'
import { type Works, worksDuring } from './works.ts'

type Crop = Readonly<FieldCrop>
type Place = Readonly<Field>

/** A crop on one field. */
interface Entry {
  crop: Crop
  land: Place
  sown: Day
  /** When it was harvested, or its entry ends; none where neither is known. */
  end: Day | undefined
  /** All harvests of the land. */
  harvests: readonly Day[]
}

/** Land that a crop has grown on: the field itself, and what the field was before a division or merger. */
export interface GrownOn extends Entry {
  /** How much of the field came from it. */
  part: number
}

/** One harvest of a crop on one field. */
export interface Stand {
  field: Place
  crop: Crop
  harvest: Harvest
  grownOn: readonly GrownOn[]
  /** All of its land belongs to other fields since, where the crop went on growing. */
  passedOn: boolean
}

const PERMANENT_GRASSLAND = 'T'
const isGrassland = ({ land_area }: Place) => land_area?.KULTURA === PERMANENT_GRASSLAND

/** Clover and grass, by one crop of each: they grow on after each cut. */
const mown = new Set(['72', '315'].flatMap(id => Nitro2016.findNitroLimitRecordInAppendix3tab5(id)?.crop_ids ?? []))

export interface History {
  /** By the fields' ids. */
  stands: ReadonlyMap<string, Stand[]>
  works: Works
  /** What counts for a harvest, in order. */
  worksOf(stand: Stand): Work[]
  /** The fields, and what they were made of. */
  lands: readonly Place[]
}

/** What has grown on fields from one day to another, and the works of some kind that were done for it. */
export function historyOf(fields: readonly Place[], { from, to }: Harvest, which: Selector): History {
  // a crop may have been sown a year before its harvest, and the land have lain bare for another
  const since = `${Math.max(1972, yearIn(from)) - 2}-01-01`
  const { lands, passed } = withFormerLand(fields)
  const works = worksDuring({ from: since, to: `${yearIn(to) + 1}-12-31` }, [...lands.keys()], which)
  const entries = entriesOn(lands, since, works)

  /** The same crop on what the field was made of. */
  function formerOf({ crop, land }: Entry, known: readonly string[]): GrownOn[] {
    if (crop.valid_from > land.valid_from) return []
    const began = land.valid_from.getTime()
    const former = passed
      .filter(({ crop_id, valid_to }) => crop_id === crop.crop_id && valid_to?.getTime() === began)
      .flatMap(({ _id, land_area_id = '' }) => entries.get(land_area_id)?.filter(entry => entry.crop._id === _id) ?? [])
      .filter(entry => !known.includes(entry.land._id) && isFormerLand(entry.land, land))
    const whole = former.reduce((sum, entry) => sum + (entry.land.size || 0), 0)
    return former.map(entry => ({ ...entry, part: whole ? (entry.land.size || 0) / whole : 1 / former.length }))
  }
  function grownOn(entry: Entry, part = 1, known: readonly string[] = []): GrownOn[] {
    const seen = [...known, entry.land._id]
    return [{ ...entry, part }, ...formerOf(entry, seen).flatMap(each => grownOn(each, part * each.part, seen))]
  }

  // what grows on was sown, and may have been harvested, on what the field was made of
  for (const land of [...lands.values()].sort((one, other) => +one.valid_from - +other.valid_from)) {
    const grown = (entries.get(land._id) ?? []).map((entry): Entry => {
      const former = formerOf(entry, [land._id])
      const sown = former.reduce((first, each) => (each.sown < first ? each.sown : first), entry.sown)
      return { ...entry, sown, harvests: [...entry.harvests, ...former.flatMap(each => each.harvests)] }
    })
    entries.set(land._id, isGrassland(land) ? grown : ended(grown))
  }

  /** Hectares of each crop's land that belong to other fields since. */
  const passedHectares = new Map<string, number>()
  for (const { _id, size = 0 } of passed.length ? fields : [])
    for (const entry of entries.get(_id) ?? [])
      for (const { crop, part } of formerOf(entry, [_id]))
        passedHectares.set(crop._id, (passedHectares.get(crop._id) ?? 0) + size * part)

  function standsOf(entry: Entry): Stand[] {
    const { crop, land: field, end } = entry
    const land = grownOn(entry)
    const own = new Set(land.map(each => each.crop._id))
    const sown = land.reduce((first, each) => (each.sown < first ? each.sown : first), entry.sown)
    const before = land
      .flatMap(each => entries.get(each.land._id) ?? [])
      .filter(other => other.sown < sown && !own.has(other.crop._id))
    const formerEnd = latest(before.map(other => other.end ?? '9999-12-31'))
    const passedOn = (passedHectares.get(crop._id) ?? 0) > (field.size || 0) * 0.95
    return harvestsOf({ sown, end, formerEnd, isGrassland: isGrassland(field) }, to).map(harvest => ({
      ...{ field, crop, harvest, grownOn: land, passedOn },
    }))
  }
  const during = ({ land, part }: GrownOn, harvest: Harvest) =>
    works.on(land._id).flatMap(activity => {
      return falls(dayOf(activity.from_date), harvest) ? [{ activity, land, part }] : []
    })
  return {
    stands: new Map(fields.map(({ _id }) => [_id, (entries.get(_id) ?? []).flatMap(standsOf)])),
    works,
    worksOf: stand => stand.grownOn.flatMap(each => during(each, stand.harvest)).sort(inOrder),
    lands: [...lands.values()],
  }
}

/** Parts know the field that they were made of; those of a changed soil block lie on the same one. */
const isFormerLand = (former: Place, field: Place): boolean =>
  field.previous_field_id
    ? field.previous_field_id === former._id
    : !!field.land_area?.ZKOD &&
      field.land_area.ZKOD === former.land_area?.ZKOD &&
      field.land_area.CTVEREC === former.land_area.CTVEREC

/** The fields with all that they were made of while something grew there, and the crops that passed on. */
function withFormerLand(fields: readonly Place[]) {
  const lands = new Map(fields.map(field => [field._id, field]))
  const passed = new Map<string, Crop>()
  for (let next = fields; next.length;) {
    const beginnings = [...new Set(next.map(field => field.valid_from.getTime()))].map(time => new Date(time))
    const ended = { ...alive, parent_id: null, passed_on: true, valid_to: { $in: beginnings } }
    const crops = FieldCrops.find(ownedWhere(ended)).frozen()
    for (const crop of crops) passed.set(crop._id, crop)
    const unknown = new Set(crops.flatMap(({ land_area_id: id }) => (id && !lands.has(id) ? id : [])))
    // land that the registry has replaced is archived, and has been fertilised all the same
    next = unknown.size ? Fields.find(owned([...unknown])).frozen() : []
    for (const field of next) lands.set(field._id, field)
  }
  return { lands, passed: [...passed.values()] }
}

/** The crops of fields, also those entered for a group of them. The parts of a mixture stand in the mixture. */
function entriesOn(lands: ReadonlyMap<string, Place>, since: Day, works: Works): Map<string, Entry[]> {
  const groups = new Map(
    FieldsGroups.find(ownedWhere(alive))
      .frozen()
      .map(group => [group._id, group.land_areas.map(member => member.land_area_id).filter(id => lands.has(id))]),
  )
  const groupIds = [...groups].flatMap(([id, fields]) => (fields.length ? id : []))
  const places = [{ land_area_id: { $in: [...lands.keys()] } }, { land_areas_group_id: { $in: groupIds } }]
  const lately = { ...alive, parent_id: null, ...overlapping(localInstant(since)), $and: [{ $or: places }] }

  const byField = new Map([...lands.keys()].map(id => [id, [] as Entry[]]))
  for (const crop of FieldCrops.find(ownedWhere(lately)).frozen()) {
    const [sown, end] = [dayOf(crop.valid_from), crop.valid_to ? dayOf(crop.valid_to) : undefined]
    for (const id of crop.land_area_id ? [crop.land_area_id] : (groups.get(crop.land_areas_group_id ?? '') ?? [])) {
      byField.get(id)?.push({ crop, land: lands.get(id)!, sown, end, harvests: works.harvestDays(id) })
    }
  }
  return byField
}

/** The crops of a field until they were harvested, as far as that is known. */
function ended(entries: readonly Entry[]): Entry[] {
  const entered = entries.map(({ crop, sown, end }): Entered => {
    return { cropId: crop.crop_id, sown, end, isMown: mown.has(crop.crop_id) }
  })
  return entries.map((entry, i) => ({ ...entry, end: lastDayOf(entered[i]!, entered, entry.harvests) }))
}
