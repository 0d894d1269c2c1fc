import { FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { Failure } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { CropPlanApi, type SentCrop } from '../data/cropPlan.ts'

/** What fails has written nothing yet, so the others stay. */
function refusalOf(work: () => unknown): string | null {
  try {
    work()
    return null
  } catch (fault) {
    if (fault instanceof Failure) return fault.reason ?? String(fault.error)
    throw fault
  }
}

answer(CropPlanApi.save, crops =>
  transact(() => crops.map(crop => refusalOf(() => FieldCropsApi.createOrUpdateFieldsCrop.here(crop as SentCrop)))),
)
answer(CropPlanApi.remove, ids =>
  transact(() => ids.map(_id => refusalOf(() => FieldCropsApi.removeFieldsCrop.here({ _id })))),
)
answer(CropPlanApi.findOverlays, crops => crops.map(crop => FieldCropsApi.hasCrop.here(crop) ?? null))
