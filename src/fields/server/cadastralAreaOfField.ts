import type { Position } from 'geojson'
import { oturf, partsOf } from '../../core/data/geometry/index.ts'
import { securityQueryWrapper } from '../../platform/data.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import { Fields } from '../data/fieldRecords.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'
import type { LandArea } from '../data/schemas/fields.ts'

type District = NonNullable<LandArea['district']>

/** Kilometres to a block that still tells the cadastral area. Farther off another one may begin. */
const nearby = 0.5

/** The cadastral area of the farm's soil block that the land lies on, or beside. */
function districtAt(land: Land, userId: string | undefined): District | undefined {
  const place = oturf.pointOnFeature(land).geometry.coordinates
  const known = securityQueryWrapper({ 'land_area.district.KUNAZEV': { $gt: '' } }, userId)
  const blocks = EagriLandAreas.find(known, { fields: { polygon: 1, 'land_area.district': 1 } }).frozen()
  let best: { away: number; district: District | undefined } = { away: nearby, district: undefined }
  for (const { polygon, land_area } of blocks) {
    const away = polygon ? distanceTo(place, polygon) : Infinity
    if (away < best.away) best = { away, district: land_area?.district }
  }
  return best.district
}

const distanceTo = (place: Position, land: Land) =>
  Math.min(
    ...partsOf(land).map(part =>
      oturf.booleanPointInPolygon(place, part) ? 0 : oturf.pointToLineDistance(place, part.coordinates[0]!),
    ),
  )

/** Lists go by cadastral areas; what was drawn or imported would be in none of them. */
Fields.before.insert.push(field => {
  if (field.land_area?.district?.KUNAZEV || !field.polygon) return
  const district = districtAt(field.polygon, field.user_id)
  if (district) field.land_area = { ...field.land_area, district }
})
