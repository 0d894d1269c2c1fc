// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { ActivitiesApi } from '../activities/data/activities.ts'
import { FieldCropsApi } from '../fields/data/fieldCrops.ts'
import { addAreas, type Area } from '../platform/browser.ts'
import { countWorks } from '../platform/link/browser/works.ts'

addAreas(Object.values(import.meta.glob<Area>('../*/index.ts', { eager: true, import: 'default' })))

const sowing = [ActivitiesApi.submitActivity.name, { activity_type: 'sowing' }]
const crop = () => [FieldCropsApi.createOrUpdateFieldsCrop.name, { land_area_id: 'f', crop_id: '1' }]
/**
 * Both uses in a case carry the same for_sowing entry, and such changes count as one work even
 * when the sowing itself no longer waits.
 */
const ofSowing = [FieldCropsApi.recordForSowing.name, { for_sowing: ['1 2026-03-20 f'], changes: [] }]
test.each([
  ['a sowing with the crops that were recorded with it', [sowing, ofSowing, ofSowing], 1],
  ['a sowing, and a crop that was written down by itself', [sowing, crop()], 2],
  ['the crops of a sowing that has been sent', [ofSowing, ofSowing], 1],
  ['two crops', [crop(), crop()], 2],
])('%s wait as so many works', (_, waiting, count) => {
  // Each pair becomes a waiting change whose params hold the one typed object. In the first case
  // three changes give 1; in the second, a crop without for_sowing adds its own, which gives 2.
  const changes = waiting.map(([method, typed]) => ({ method: method as string, params: [typed] }))
  expect(countWorks(changes)).toBe(count)
})
