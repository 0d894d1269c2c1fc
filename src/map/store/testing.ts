import type { Polygon } from 'geojson'

/** Some land with three corners: two in the west, one in the east. */
export const triangle = (west = 15, east = west + 0.01): Polygon => ({
  type: 'Polygon',
  coordinates: [
    [
      [west, 49],
      [east, 49],
      [west, 49.01],
      [west, 49],
    ],
  ],
})
