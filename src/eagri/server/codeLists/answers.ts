/*
 * Answers the questions that forms and look-ups ask about crops, fertilisers, plant protection,
 * land uses and districts. The select lists share one helper, which turns entries into pairs of
 * text and id; the other answers shape their results themselves. Lists sorted here go by Czech
 * order, after the names have been settled.
 */
import { sortedInCzech } from '../../../core/data/czech.ts'
import { asList } from '../../../core/data/registry.ts'
import { currentCaller, ownedWhere } from '../../../platform/data.ts'
import { answer } from '../../../platform/server.ts'
import { offered } from '../../data/codeLists/entries.ts'
import {
  type Crop,
  EagriCrops,
  EagriCropsApi,
  EagriDistrictsApi,
  EagriEnumerationsApi,
  EagriFertilizersNitro,
  EagriFertilizersNitroApi,
  EagriPlantsProtections,
  EagriPlantsProtectionsApi,
  landUses,
  type Option,
  plantsProtectionToInfo,
  RegisterLookUps,
} from '../../data/codeLists/index.ts'
import { districtNames } from '../../../fields/data/districts.ts'

/** Long lists: the caller's next questions need not wait for them. */
const options = <E extends { _id: string }>(entries: () => E[], label: (entry: E) => string | undefined): Option[] => {
  // This has to come before the entries are read, which is why they are passed as a function and
  // not as a finished list.
  currentCaller().unblock()
  return entries().map(entry => ({ text: label(entry) ?? '', value: entry._id }))
}

answer(EagriCropsApi.getCrops, () => {
  // Crops without a name are left out, since the name is what the list is sorted by.
  const named = { $and: [offered(), { 'lpi:NAZEV': { $exists: true } }] }
  return sortedInCzech(EagriCrops.find(named).fetch() as Crop[], crop => crop['lpi:NAZEV'])
})
answer(EagriCropsApi.getSelectOptions, asked =>
  options(
    () => EagriCrops.getSelectOptions(asked),
    crop => crop['lpi:NAZEV'] || crop.NAZEV,
  ),
)
answer(EagriFertilizersNitroApi.getSelectOptions, asked =>
  options(
    () => EagriFertilizersNitro.getSelectOptions(asked),
    ({ NAZ, VYR }) => (VYR ? `${NAZ} (${VYR})` : NAZ),
  ),
)
answer(EagriPlantsProtectionsApi.getSelectOptions, asked =>
  options(
    () => EagriPlantsProtections.getSelectOptions(asked),
    product => product.OJP,
  ),
)
// With no product chosen the answer is an empty list, and nothing is looked up.
answer(EagriPlantsProtectionsApi.getInfo, ({ _id }) =>
  _id ? plantsProtectionToInfo(EagriPlantsProtections.findOne(offered([_id]))) : [],
)

answer(RegisterLookUps.getFertilizer, id => EagriFertilizersNitro.findOne(offered([id])))
answer(RegisterLookUps.getPlantsProtection, id => EagriPlantsProtections.findOne(offered([id])))
answer(RegisterLookUps.getHarmfulOrganismsOptions, () => {
  // Only the organisms are read from each product, as the rest of it is not needed for the names.
  const products = EagriPlantsProtections.find(offered(), { fields: { 'ROZHODNUTI.POUZITI.SO': 1 } }).frozen()
  const uses = products.flatMap(({ ROZHODNUTI }) => asList(ROZHODNUTI)).flatMap(({ POUZITI }) => asList(POUZITI))
  // An empty SO adds nothing, one that is a list is spread out, and the set keeps an organism
  // named by many products to a single option.
  const names = new Set(uses.flatMap(({ SO }) => SO || []))
  return sortedInCzech([...names], name => name).map(name => ({ text: name, value: name }))
})

answer(EagriEnumerationsApi.getCultures, landUses)
answer(EagriDistrictsApi.getDistricts, () => {
  // A district without a name is shown by its code, and is sorted by it as well.
  const districts = [...districtNames(ownedWhere())].map(([kod_ku, nazev]) => ({ kod_ku, nazev: nazev || kod_ku }))
  return sortedInCzech(districts, ({ nazev }) => nazev)
})
