/*
 * Builds the nutrient report of a single unsaved work and merges it into a report such as the
 * server sends.
 */
import { expect, test } from 'vitest'
import type { Activity } from '../../activities/data/activities.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import { startMirror } from '../../platform/documents/browser/mirror.ts'
import { ClientFertilizers } from '../../shell/data/clientFertilizers.ts'
import { CropFertilizerReport } from './cropFertilizerReport.ts'

test('what is being written is added to what the crop has got so far', () => {
  startMirror()
  // The report looks its fertilizers up in this collection, so the insert has to come first. The
  // second input stays unknown and adds nothing.
  ClientFertilizers.insert({ _id: 'nitrate', NAZ: 'LAV 27', CH_N: 27 } as object)
  const input = { input_type: 'fertilizer', dose: 200, dose_unit: 'kg/ha' }
  const activity = {
    activity_type: 'fertilizing',
    from_date: new Date(2026, 2, 10),
    to_date: new Date(2026, 2, 10),
    land_areas: [{ land_area_id: 'A', covered_area: 3 }],
    inputs: [
      { ...input, input_id: 'nitrate' },
      { ...input, input_id: 'not fetched yet' },
    ],
  } as unknown as Activity
  const crop = { _id: 'wheat', crop_id: '105', valid_from: new Date(2025, 8, 20) } as FieldCrop
  const own = CropFertilizerReport.getReportForActivity({
    landArea: { _id: 'A', size: 4 } as never,
    fieldCrop: crop,
    activity,
  })
  // 200 kg/ha at 27 % is 54 kg of N per hectare; on 3 of the 4 hectares that makes 40.5 over the
  // field, while limitN stays at 54.
  expect(own).toMatchObject({ nutrients: { N: expect.closeTo(40.5, 6) as number }, limitN: 54 })

  const sent = { ...own, nutrients: { ...own.nutrients, N: 40, K: 10 }, activities: [] }
  const both = CropFertilizerReport.mergeReports(sent, own)!
  expect(both).toMatchObject({ nutrients: { N: expect.closeTo(80.5, 6) as number, K: 10 }, activities: [] })
  // Merging must leave the server's report as it was, or its nitrogen would grow with each merge.
  expect(sent.nutrients.N).toBe(40)
  expect(CropFertilizerReport.mergeReports(null, own)).toBe(own) // the server could not answer
})
