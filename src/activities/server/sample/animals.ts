/*
 * Makes drafts of the year's work with animals and saves none of them; the caller does that. For
 * each calendar year it lines up grazing turns over the small meadows from May on, then adds two
 * half-years in the shed. At the end it drops what is not over by now and marks the rest as done.
 */
import { AnimalHelpers } from '../../../core/data/feeding.ts'
import { addDays } from '../../../core/data/dates.ts'
import { round } from '../../../core/data/numbers.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { Units } from '../../../core/data/units.ts'
import { EagriFeedingCategories } from '../../../eagri/data/codeLists/codeLists.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { ownedWhere } from '../../../platform/data.ts'
import type { ActivityDraft } from '../../data/activities.ts'

const herd = (stable: string, Kod: string, number: number, stalling_type?: number) => ({
  feeding_category_id: AnimalHelpers.getSelectValue(
    { RegistracniCislo: 'CZ00120011' },
    { Staj: stable },
    { attributes: { Kod } },
  ),
  feeding_category_name: EagriFeedingCategories.findOne({ Kod })?.Popis,
  number,
  number_unit: Units.ITEMS.value,
  stalling_type,
})

/** Heifers graze the small meadows in turn; the cows are in their shed all the year. */
export function animalWork(begin: Date, now: Date): ActivityDraft[] {
  // Sorted by name, so that the meadows are grazed in the same order each year.
  const small = Fields.find(ownedWhere({ archived: null, 'land_area.KULTURA': 'T', size: { $lt: 4 } }), {
    sort: { name: 1 },
  }).fetch()
  const works: ActivityDraft[] = []
  for (let year = begin.getFullYear(); year <= now.getFullYear(); year++) {
    // Turns start on 5 May and the last one before 1 October, though it may end later. Without
    // small meadows the loop must not run, as there would be no field to take.
    for (let from_date = new Date(year, 4, 5, 8), turn = 0; small.length && from_date < new Date(year, 9, 1); turn++) {
      const field = small[turn % small.length]!
      // 3 ha last 15 days, and 0.2 ha last two days instead of one. The lower bound also keeps the
      // loop moving: a meadow of size 0 would end when it began, and with no other the date would
      // never advance.
      const size = round(field.size ?? 0, 2)
      // as long as the grass lasts
      const to_date = addDays(from_date, Math.max(2, Math.round(size * 5)))
      works.push({
        activity_type: ActivityType.PASTURING,
        from_date,
        to_date,
        inputs: [{ input_type: 'pasture', livestock: herd('2', '4', 38) }],
        land_areas: [{ land_area_id: field._id, covered_area: size, full_area: size }],
      })
      // The herd moves on at once, with no gap between two meadows.
      from_date = to_date
    }
    // One record runs from 1 January to the last second of 30 June, the other from 1 July to the
    // last second of 31 December, so they never overlap.
    for (const month of [0, 6])
      works.push({
        activity_type: ActivityType.STALLING,
        from_date: new Date(year, month, 1),
        to_date: new Date(year, month + 6, 1, 0, 0, -1),
        inputs: [{ input_type: 'stalling', livestock: herd('1', '9', 118, 1) }],
      })
  }
  // The half-year that is still running is left out, and so is a grazing turn that has not ended.
  return works
    .filter(work => work.to_date! < now)
    .map(work => ({ ...work, done: true, year: work.from_date!.getFullYear() }))
}
