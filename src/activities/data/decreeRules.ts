import { EagriFeedingCategories } from '../../eagri/data/codeLists/codeLists.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { addUnder } from '../../platform/data.ts'
import { animalCategories, grazingManures } from './tables/manures.ts'
import { stallTypes } from './tables/stallTypes.ts'

/** The animal category that a feeding category of the register belongs to, by its name. */
export function animalCategoryOf(name: string | null | undefined): string | undefined {
  const lower = name?.toLowerCase() ?? ''
  return animalCategories.find(({ words }) => words.some(word => lower.includes(word)))?._id
}

function feedingCodes(): Map<string, string[]> {
  const codes = new Map<string, string[]>()
  for (const { Kod, Popis } of EagriFeedingCategories.find().frozen()) {
    const category = animalCategoryOf(Popis)
    if (category) addUnder(codes, category, Kod)
  }
  return codes
}

/** Tables of decree 377/2013, joined to the registers whenever they are read: read them once for a computation. */
export const Rules = {
  r377: {
    a1A_types: stallTypes,

    /** Animal categories with the manure that each gives in each stall. */
    get a1A() {
      const codes = feedingCodes()
      const names = [...new Set(animalCategories.flatMap(({ manure }) => manure.flatMap(name => name ?? [])))]
      const registered = new Map(
        EagriFertilizersNitro.find({ NAZ: { $in: names }, user_id: null }, { fields: { NAZ: 1 } })
          .frozen()
          .map(({ NAZ, _id }) => [NAZ, _id]),
      )
      return animalCategories.map(({ _id, name, facts, manure: [withLitter, without] }) => ({
        _id,
        name,
        facts,
        feeding_category_ids: codes.get(_id) ?? [],
        // a manure that the register lacks can't be reported
        fertilizer: Object.keys(facts).flatMap(type => {
          const fertilizer_id = registered.get((type === '3' ? without : withLitter) ?? '')
          return fertilizer_id ? [{ a1A_types_id: Number(type), fertilizer_id }] : []
        }),
      }))
    },

    get a3B() {
      const codes = feedingCodes()
      return grazingManures.map(({ of, tonnes, n, p2o5, k2o }) => ({
        feeding_category_ids: of.flatMap(category => codes.get(category) ?? []),
        manures_t_y: tonnes,
        n_kg_t: n,
        p2o5_kg_t: p2o5,
        k2o_kg_t: k2o,
      }))
    },
  },
}
