import { asList, type OneOrMany } from './registry.ts'

/** Animals of one category, as the animal registry counts them in a stable. */
export interface FeedingCategory {
  attributes: { Kod: string; Popis?: string }
  /** Feeding days of the period, and the unit that they are counted in. */
  Pocet?: string | number
  PocetPriznak?: string
  PrumernyDenniStav?: string | number
}
interface Stable<Categories> {
  Staj: string | number
  Kategorie?: Categories
}
interface Establishment<Stables> {
  RegistracniCislo: string
  NazevProvozovny?: string
  KatastralniUzemi?: string
  Staj?: Stables
}

export type FeedingStable = Stable<FeedingCategory[]>
export type FeedingEstablishment = Establishment<FeedingStable[]>
export interface FeedingDaysAnswer {
  KrmneDnyResult?: {
    Provozovna?: OneOrMany<Establishment<OneOrMany<Stable<OneOrMany<FeedingCategory>>>>>
  } | null
}

/** The establishments of the registry's answer, with lists wherever it gives single records. */
function getNormalizedFeedingDaysResponse(answer: FeedingDaysAnswer | null | undefined): FeedingEstablishment[] {
  return asList(answer?.KrmneDnyResult?.Provozovna).map(({ Staj, ...establishment }) => ({
    ...establishment,
    ...(Staj && { Staj: asList(Staj).map(stable => ({ ...stable, Kategorie: [...asList(stable.Kategorie)] })) }),
  }))
}

/** Stands for one category in one stable: "CZ123/4-71". */
const getSelectValue = (
  establishment: Pick<FeedingEstablishment, 'RegistracniCislo'>,
  stable: Pick<FeedingStable, 'Staj'>,
  category: Pick<FeedingCategory, 'attributes'>,
): string => `${establishment.RegistracniCislo}/${stable.Staj}-${category.attributes.Kod}`

export const AnimalHelpers = {
  getNormalizedFeedingDaysResponse,
  getSelectValue,
  getBarnIdFromSelectValue: (value: string): string => value.split('-')[0]!,
  getFeedingCategoryIdFromSelectValue: (value: string): string | undefined => value.split('-')[1],
}
