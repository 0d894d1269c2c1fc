/*
 * Checks the generated farm as a whole, on its outlines converted to GeoJSON.
 */
import { expect, test } from 'vitest'
import { EagriGeometry, hectares, oturf, outlineFault } from '../../../../core/data/geometry/index.ts'
import { largeFarm } from './largeFarm.ts'

test('the blocks of the large farm are sound land that lies side by side', () => {
  const blocks = largeFarm()
  const outlines = blocks.map(block => EagriGeometry.jstskWktToWgs84GeoJson(block.outline))
  expect(outlines.map(outlineFault).filter(Boolean)).toEqual([])
  const sum = blocks.reduce((all, block) => all + block.area, 0)
  // An overlap would make the union smaller than the summed areas and push the ratio below 1.
  expect(hectares(oturf.unionAll(outlines)) / sum).toBeCloseTo(1, 3)
  // 24 rows in fives and 24 columns in eights make 5 * 3 districts.
  expect(new Set(blocks.flatMap(block => block.districts.map(([code]) => code))).size).toBe(15)
})
