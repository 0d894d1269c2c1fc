/*
 * Writes one feature with zippedShapefile and reads the archive back with an independent parser,
 * once for each kind of shape. What returns must have the same type, properties and positions.
 */
import type { FeatureCollection, Geometry } from 'geojson'
import { expect, test } from 'vitest'
import { zippedShapefile } from './shapefile.ts'

const reader = 'shpjs' // it brings no types
const { parseZip } = (await import(reader)) as { parseZip(zip: ArrayBufferLike): Promise<FeatureCollection> }

/**
 * This runs counter-clockwise and the hole clockwise, so the polygon with a hole makes the writer
 * reverse both rings.
 */
const outline = [
  [14, 50],
  [14.01, 50],
  [14.01, 50.01],
  [14, 50.01],
  [14, 50],
]
const hole = [
  [14.002, 50.002],
  [14.002, 50.004],
  [14.004, 50.004],
  [14.004, 50.002],
  [14.002, 50.002],
]

test.each<[string, Geometry]>([
  ['a field with a hole', { type: 'Polygon', coordinates: [outline, hole] }],
  ['two parts of one field', { type: 'MultiPolygon', coordinates: [[outline], [hole]] }],
  ['a ditch', { type: 'LineString', coordinates: hole.slice(0, 3) }],
  ['a well', { type: 'Point', coordinates: [14, 50] }],
])('another program reads %s back', async (_, geometry) => {
  const zip = zippedShapefile('orvana/parcela', [{ geometry, properties: { name: 'Řepiště u Žďáru', area: 12.346 } }])
  const { features } = await parseZip(zip.buffer)
  expect(features[0]!.properties).toMatchObject({ name: 'Repiste u Zdaru', area: 12.346 })
  expect(features[0]!.geometry.type).toBe(geometry.type)
  // Sorted, because the writer may reverse a ring: the same positions count, not their order.
  const points = (value: Geometry) =>
    JSON.stringify(value)
      .match(/\[[\d.]+,[\d.]+\]/g)!
      .toSorted()
  expect(points(features[0]!.geometry)).toEqual(points(geometry))
})
