import { cadastralAreas } from '../../../core/data/cadastralAreas.ts'
import { sortedInCzech } from '../../../core/data/czech.ts'
import { latinise } from '../../../platform/data.ts'
import { publish } from '../../../platform/server.ts'
import {
  CropsColors,
  EagriCrops,
  EagriDistricts,
  EagriDistrictsApi,
  EagriEnumerations,
  EagriEnumerationsApi,
  EagriFeedingCategories,
  EagriFertilizersNitro,
  EagriNitroRules,
  EagriPlantsProtections,
} from '../../data/codeLists/index.ts'

// Registers are for everybody, and what a farm has added to them is for that farm.
const shared = 'own and shared'

publish(EagriCrops.PUB.ALL, id => EagriCrops.find(id ? { _id: id } : {}), shared)
publish(EagriCrops.PUB.USERS_ALL, () => EagriCrops.find())
publish(CropsColors.PUB.ALL, () => CropsColors.find())

publish(EagriFertilizersNitro.PUB.ALL, () => EagriFertilizersNitro.find(), shared)
publish(EagriFertilizersNitro.PUB.ALL_HS, () => EagriFertilizersNitro.find({ MD: 'HS' }), shared)
publish(EagriFertilizersNitro.PUB.USERS_ALL, () => EagriFertilizersNitro.find())

const named = { OJP: 1, OJP_na: 1, user_id: 1, company_id: 1 } as const
/** What lists show. The rest of a decision is some hundred times as much, and is asked for by the product's id. */
const described = Object.fromEntries(
  ['ID', 'REG_CISLO', 'EKO', 'B_FCE', 'UL', 'POUZITI.SO'].map(key => [`ROZHODNUTI.${key}`, 1 as const]),
)
const { ALL, ALL_SELECT, USERS_ALL } = EagriPlantsProtections.PUB
publish(ALL, () => EagriPlantsProtections.find({}, { fields: { ...named, ...described } }), shared)
publish(ALL_SELECT, () => EagriPlantsProtections.find({}, { fields: named }), shared)
publish(USERS_ALL, () => EagriPlantsProtections.find())

// These have no owners.
const everybodys = 'as asked'
const MOST_DISTRICTS = 50
publish(
  EagriDistrictsApi.PUB.ALL_BY_NAME,
  (part = '') => {
    const typed = latinise(part.trim())
    const areas = typed ? cadastralAreas().filter(({ plain }) => plain.includes(typed)) : []
    const found = sortedInCzech(areas, ({ n_katuz }) => n_katuz).slice(0, MOST_DISTRICTS)
    for (const { c_katuz: kod_ku, n_katuz: nazev } of found) {
      const known = EagriDistricts.findOne({ kod_ku })
      if (!known) EagriDistricts.insert({ kod_ku, nazev })
      else if (known.nazev !== nazev) EagriDistricts.update(known._id, { $set: { nazev } })
    }
    return EagriDistricts.find({ kod_ku: { $in: found.map(({ c_katuz }) => c_katuz) } }, { sort: { nazev: 1 } })
  },
  everybodys,
)
publish(EagriEnumerationsApi.PUB.ALL, () => EagriEnumerations.find(), everybodys)
publish(EagriFeedingCategories.PUB.ALL, () => EagriFeedingCategories.find(), everybodys)
publish(EagriNitroRules.PUB.ALL, () => EagriNitroRules.find(), everybodys)
