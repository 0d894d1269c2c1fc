import { maps } from './maps.ts'

/** A small coloured dot for places without an outline. */
export const dotIcon = (fillColor: string): google.maps.Symbol => ({
  ...{ path: maps.SymbolPath.CIRCLE, scale: 8, fillColor, fillOpacity: 1 },
  ...{ strokeColor: '#ffffff', strokeWeight: 2 },
})
