import { type Day, dayOf, localInstant } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { isGrassland, withUseOn } from '../../fields/data/landUses.ts'
import { isAnnual } from './annualCrops.ts'
import type { Entered } from './whoseHarvest.ts'
import { ALWAYS, daysAfter, type Harvest, yearIn } from './harvests.ts'

/** No register has a crop of this code. */
const GRASS = ''
/** Whether somebody has entered the crop; else it is grass, which grows on a meadow all the same. */
export const isEntered = ({ crop_id }: Pick<FieldCrop, 'crop_id'>): boolean => crop_id !== GRASS

/** Nobody sows wheat on a meadow: the land was arable then, whatever it is used for since. */
export const isOnMeadow = (
  { cropId, end = ALWAYS.to }: Pick<Entered, 'cropId'> & { end?: Day | undefined },
  field: Pick<Field, 'land_area'>,
): boolean => isGrassland(withUseOn(field, end)) && !isAnnual({ cropId })

const endOf = (day: Day): Date => localInstant(day, '23:59:59.999')

/** Until when a field has its land, and whether that is other fields' since. */
export interface Left {
  until: Date | undefined
  goesOn: boolean
}

/** What grows on permanent grassland in the years for which nobody has entered a crop. */
export function grassOn(
  field: Readonly<Field>,
  entered: readonly Pick<Entered, 'cropId' | 'sown' | 'end'>[],
  { from, to }: Harvest,
  { until, goesOn }: Left,
): FieldCrop[] {
  const isGrassOn = (day: Day) => isGrassland(withUseOn(field, day))
  /** The last day of a year on which it was a meadow: the land may have become arable in the middle of it. */
  const lastAsMeadow = (year: number): Day | undefined => {
    const changed = field.land_area?.KULTURAOD
    const days = [`${year}-12-31`, ...(changed ? [daysAfter(dayOf(changed), -1)] : [])]
    return days.find(day => yearIn(day) === year && isGrassOn(day))
  }
  // what is sown in autumn for the next year has the meadow ploughed, which had its own year until then
  const isSownAfter = ({ cropId, sown, end }: Pick<Entered, 'cropId' | 'sown' | 'end'>, year: number) =>
    (isAnnual({ cropId }) || !isGrassOn(sown)) && sown > `${year}-07-01` && !(end && yearIn(end) === year)
  const isFree = (year: number) =>
    !entered.some(
      crop => yearIn(crop.sown) <= year && (!crop.end || year <= yearIn(crop.end)) && !isSownAfter(crop, year),
    )
  const lastYearsEnd = (year: number) => endOf(`${year - 1}-12-31`)
  const lastDay: Day = until && dayOf(until) < to ? dayOf(until) : to
  const grown: FieldCrop[] = []
  for (let year = Math.max(yearIn(from), yearIn(dayOf(field.valid_from))); year <= yearIn(lastDay); year++) {
    const asMeadow = lastAsMeadow(year)
    if (!asMeadow || !isFree(year)) continue
    const sown = entered.flatMap(crop => (yearIn(crop.sown) === year && isSownAfter(crop, year) ? crop.sown : []))
    const last = endOf([asMeadow, ...sown.map(day => daysAfter(day, -1))].sort()[0]!)
    if (last < field.valid_from) continue
    const end = until && until <= last ? { valid_to: until, passed_on: goesOn } : { valid_to: last }
    const before = grown.at(-1)
    if (before && Number(before.valid_to) === Number(lastYearsEnd(year))) Object.assign(before, end)
    else
      grown.push({
        _id: `${field._id} ${year}`,
        crop_id: GRASS,
        land_area_id: field._id,
        valid_from: new Date(Math.max(Number(field.valid_from), Number(lastYearsEnd(year)) + 1)),
        show_first_year_in_report: true,
        ...end,
      } as FieldCrop)
  }
  return grown
}
