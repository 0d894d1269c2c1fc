import { maps } from './maps.ts'

/** A small coloured dot for places without an outline. */
export const dotIcon = (fillColor: string): google.maps.Symbol => ({
  path: maps.SymbolPath.CIRCLE,
  scale: 8,
  fillColor,
  fillOpacity: 1,
  strokeColor: '#ffffff',
  strokeWeight: 2,
})

/** Around a place that is being moved: as wide as a finger, and open in the middle for what lies there. */
export const ringIcon = (strokeColor: string): google.maps.Symbol => ({
  path: maps.SymbolPath.CIRCLE,
  scale: 22,
  fillColor: strokeColor,
  fillOpacity: 0.2,
  strokeColor,
  strokeWeight: 4,
})
