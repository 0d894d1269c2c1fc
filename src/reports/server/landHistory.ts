import { localInstant } from '../../core/data/dates.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { type Lineage, lineageOf } from '../../fields/data/lineage.ts'
import type { Selector } from '../../platform/data.ts'
import { type Harvest, yearIn } from '../data/harvests.ts'
import { type Ground, type Growing, placeWorks, type Stand, type Standing } from '../data/activitiesUnderCrops.ts'
import { cropsOn } from './cropHistory.ts'
import { type Works, worksDuring } from './bookActivities.ts'

export interface History {
  /** The fields, with what they were made of and became. */
  lineage: Lineage
  works: Works
  cropsOn(fieldId: string): readonly Growing[]
  /** The harvests on a field, the earliest first, with the works for them; and the works that no crop is known for. */
  standsOn(fieldId: string): readonly Stand[]
  bareOn(fieldId: string): readonly Standing[]
}

/** What has grown on fields from one day to another, and the works of some kind that were done for it. */
export async function historyOf(
  fields: readonly Readonly<Field>[],
  { from, to }: Harvest,
  which: Selector,
): Promise<History> {
  // a crop may have been sown a year before its harvest, and the land have lain bare for another
  const since = `${Math.max(1972, yearIn(from)) - 2}-01-01`
  const lineage = lineageOf(fields)
  const works = await worksDuring({ from: since, to: `${yearIn(to) + 1}-12-31` }, lineage.fields, which)
  const crops = cropsOn(lineage, since, to, works)
  const grounds = new Map(
    lineage.fields.map((field): [string, Ground] => {
      const { _id } = field
      const stands = crops.get(_id)!.flatMap(growing => growing.stands)
      stands.sort((one, other) => (one.harvest.to < other.harvest.to ? -1 : 1))
      return [_id, { field, stands, works: works.on(_id), became: lineage.became(_id), bare: [] }]
    }),
  )
  placeWorks([...grounds.values()])
  return {
    lineage,
    works,
    cropsOn: id => crops.get(id)?.filter(growing => !growing.isPlan) ?? [],
    standsOn: id => grounds.get(id)?.stands.filter(({ growing }) => !growing.isPlan) ?? [],
    bareOn: id => grounds.get(id)?.bare ?? [],
  }
}

/** A crop as books date it: one that grew on when its field was divided or joined had been sown before. */
export const asSown = ({ crop, sown, former }: Growing): Growing['crop'] =>
  former.length ? { ...crop, valid_from: localInstant(sown) } : crop

/** The crop with all that it was on fields that were divided or joined since. */
export function grownOn(growing: Growing): Growing[] {
  const all = new Set([growing])
  // a set goes on to what is added meanwhile
  for (const each of all) for (const former of each.former) all.add(former)
  return [...all]
}

/** All harvests of a crop: those from before its field was divided or joined stand on what the field was then. */
export function allStandsOf(growing: Growing): Stand[] {
  const [, ...former] = grownOn(growing)
  return [...growing.stands, ...former.flatMap(({ stands }) => stands.filter(stand => !goesOn(stand)))]
}

/** Whether the same harvest stands on a later field. */
export const goesOn = ({ growing, harvest }: Stand): boolean =>
  [...growing.next.values()].some(next => next.stands.some(later => later.harvest.from <= harvest.to))
