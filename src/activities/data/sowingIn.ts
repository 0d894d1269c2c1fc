import { dayOf } from '../../core/data/dates.ts'
import { readNumber, round } from '../../core/data/numbers.ts'
import { isAnnual } from '../../crops/data/annualCrops.ts'
import { isCloverOrGrass, staysForYears } from '../../crops/data/enteredCrops.ts'
import { isBeforeSummer } from '../../crops/data/season.ts'

/** A work that may have sown something, also one that is still being written. */
interface Work {
  done?: boolean | undefined
  from_date?: Date | null | undefined
  land_areas?:
    | readonly { land_area_id?: string | null | undefined; covered_area?: number | string | null | undefined }[]
    | undefined
  inputs?: readonly {
    input_type: string
    input_id?: string | null | undefined
    input_name?: string | null | undefined
    seed?: { varieties?: { variety?: string; share?: number }[] | undefined } | undefined
  }[]
}
type Seed = { crop_id: string; crop_name: string; varieties: { variety?: string; share?: number }[] }
/** A mixture, which the fields know by the first. */
const mixtureOf = ([first, ...crops]: readonly Seed[]) => first && { ...first, crops }

/** Clover and grass that were sown in one work with barley in spring: they don't end with it, as a mixture does. */
function undersownIn(seeds: readonly Seed[], day: Date): readonly Seed[] {
  const stay = seeds.filter(({ crop_id }) => staysForYears(crop_id))
  const isCover = ({ crop_id }: Seed) => isAnnual({ cropId: crop_id }) && !isCloverOrGrass(crop_id)
  const others = seeds.filter(seed => !stay.includes(seed))
  return isBeforeSummer(day) && others.length && others.every(isCover) ? stay : []
}

/** What a work has sown and not merely planned: a crop, or a mixture of several, and what was sown under it. */
export function sowingIn({ done, from_date: day, inputs = [], land_areas = [] }: Work) {
  const seeds = inputs.filter(({ input_type, input_id }) => input_type === 'crop' && input_id)
  const fieldIds = [...new Set(land_areas.flatMap(({ land_area_id }) => land_area_id || []))]
  if (!done || !day || !seeds.length || !fieldIds.length) return undefined
  const sown = [...new Set(seeds.map(({ input_id }) => input_id!))].map((crop_id): Seed => {
    const ofCrop = seeds.filter(({ input_id }) => input_id === crop_id)
    return {
      crop_id,
      crop_name: ofCrop[0]!.input_name ?? '',
      varieties: ofCrop.flatMap(({ seed }) => seed?.varieties ?? []),
    }
  })
  const hectaresOn = (id: string) =>
    land_areas.reduce((sum, { land_area_id, covered_area }) => {
      return land_area_id === id ? sum + (readNumber(String(covered_area)) ?? 0) : sum
    }, 0)
  const hectares = fieldIds.map(id => round(hectaresOn(id), 2))
  const undersown = undersownIn(sown, day)
  const main = mixtureOf(sown.filter(seed => !undersown.includes(seed)))!
  return { day, ...main, under: mixtureOf(undersown), fieldIds, hectares }
}
export type SowingInWork = NonNullable<ReturnType<typeof sowingIn>>

/** Names a sowing to those who keep what was recorded for it, also before the server has its work. */
export const nameOfSowing = ({ crop_id, day, fieldIds }: Pick<SowingInWork, 'crop_id' | 'day' | 'fieldIds'>): string =>
  [crop_id, dayOf(day), [...fieldIds].sort()[0]].join(' ')
