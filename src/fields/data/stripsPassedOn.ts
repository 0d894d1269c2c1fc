// What becomes of a field's strips when parts or a larger field take its place. Only the server divides land, so the geometry that
// this brings along stays out of the browser.
import type { MultiPolygon, Polygon } from 'geojson'
import { effortOf } from '../../core/data/geometry/clip.ts'
import { oturf } from '../../core/data/geometry/index.ts'
import { linesOf } from '../../core/data/geometry/shapes.ts'
import { Failure, ownedWhere } from '../../platform/data.ts'
import { FieldBuffers } from './buffers.ts'
import { type Division, hangsOnField, type Merger, type Plot } from './hangsOnField.ts'

type Strip = NonNullable<ReturnType<typeof FieldBuffers.findOne>>

/** The strip as far as it lies on the land; the old field keeps its own. */
function layOn({ _id: _, ...strip }: Strip, { _id: field_id, polygon: land }: Plot): void {
  const polygon = strip.polygon && land ? within(strip.polygon, land) : strip.polygon
  if (polygon !== null) FieldBuffers.insert({ ...strip, field_id, polygon, created: new Date() })
}
const within = (strip: Polygon | MultiPolygon, land: Polygon | MultiPolygon) =>
  oturf.intersect(strip, land)?.geometry ?? null

/** Corners. */
const mostEffort = 100_000

/**
 * Each strip of a field is cut with each part that takes its place, and everybody waits for that. What would take long is
 * refused before, and so is the strip with which it would.
 */
export function mustBeCutSoon(
  fields: readonly Pick<Plot, '_id'>[],
  parts: readonly Plot['polygon'][],
  drawn?: Partial<Strip>,
): void {
  let effort = 0
  const add = ({ polygon, polyline }: Partial<Strip>) => {
    effort += linesOf(polyline).flat().length
    for (const part of parts) {
      effort += effortOf(polygon, part)
      if (effort > mostEffort) throw new Failure(501, 'fields.buffers.tooDetailed')
    }
  }
  if (drawn) add(drawn)
  for (const { _id: field_id } of fields) {
    const others = ownedWhere({ field_id, archived: null, _id: { $ne: drawn?._id } })
    FieldBuffers.find(others, { fields: { polygon: 1, polyline: 1 } })
      .frozen()
      .forEach(add)
  }
}

hangsOnField({
  collection: FieldBuffers,
  by: 'field_id',
  divided: (strip, { parts }: Division) => parts.forEach(part => layOn(strip, part)),
  merged: (strip, { made }: Merger) => layOn(strip, made),
})
