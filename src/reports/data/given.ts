// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change. They also read `nitrogenInputOver` in the rows of the
// fertiliser book, which no page of this program does.
import { CropFertilizerReport as theCropFertilizerReport } from './cropFertilizerReport.ts'
import { FieldsFertilizersReportApi } from './fertilizers.ts'
import { type Nutrient, NutrientsFacts as theNutrientsFacts } from './nutrients.ts'

export const CropFertilizerReport = Object.assign(theCropFertilizerReport, {
  getReportForCrop: FieldsFertilizersReportApi.getCropReport.call,
})

export const NutrientsFacts = Object.assign(theNutrientsFacts, {
  forEachNutrient: (visit: (nutrient: Nutrient) => void): void => theNutrientsFacts.NUTRIENTS.forEach(visit),
})
