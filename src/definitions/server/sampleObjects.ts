/*
 * Draws three sample objects for the farmer, a polygon and two points, at corners taken from the
 * outlines of the three largest fields that are not archived. Their types are assigned by age, the
 * oldest first. Nothing is drawn when the fields give no corners.
 */
import { partsOf } from '../../core/data/geometry/index.ts'
import { Fields } from '../../fields/data/fields.ts'
import { ownedWhere } from '../../platform/data.ts'
import { asUser, sample, samplePerson } from '../../platform/server.ts'
import { CustomObjects } from '../data/customObjects.ts'
import { CustomObjectTypes } from '../data/customObjectTypes.ts'
import type { ObjectShape } from '../data/objectShapes.ts'

/** Degrees; some 30 metres. */
const SIDE = 0.0003

sample('map objects', ['fields'], () =>
  asUser(samplePerson('farmer'), () => {
    const [manure, stack, other] = CustomObjectTypes.find(ownedWhere({}), { sort: { created: 1 } }).map(
      ({ _id }) => _id,
    )
    const outlines = Fields.find(ownedWhere({ archived: null }), { sort: { size: -1 }, limit: 3 })
      .fetch()
      .flatMap(({ polygon }) => (polygon && partsOf(polygon)[0]?.coordinates[0]) ?? [])
    // corners of three fields, apart from each other
    const [heap, straw, well] = [0, 0.4, 0.8].map(part => outlines[Math.floor(part * outlines.length)])
    // Of 10 corners those at 0, 4 and 8 are taken; an empty list gives undefined for all three.
    if (!heap || !straw || !well) return
    const [lng = 0, lat = 0] = heap
    // A GeoJSON ring ends where it began, so the first corner is repeated.
    const ring = [heap, [lng + SIDE, lat], [lng + SIDE, lat + SIDE], [lng, lat + SIDE], heap]
    const draw = (name: string, custom_object_type_id: string | undefined, polygon: ObjectShape) =>
      CustomObjects.insert({ name, custom_object_type_id, polygon })
    draw('Hnojiště u lípy', manure, { type: 'Polygon', coordinates: [ring] })
    draw('Stoh slámy', stack, { type: 'Point', coordinates: straw })
    draw('Studna', other, { type: 'Point', coordinates: well })
  }),
)
