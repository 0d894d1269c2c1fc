import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'

/** For tests, which read better with crops of their own: puts them into the register. */
export function knowCrops(...names: string[]): void {
  for (const name of names) EagriCrops.insert({ _id: name, 'lpi:ID': name, 'lpi:NAZEV': name })
}

/** The land between two meridians, so that a cut is a third one. */
export const strip = (west: number, east: number) => ({
  type: 'Polygon' as const,
  coordinates: [[west, east, east, west, west].map((x, i) => [x, i === 2 || i === 3 ? 49.003 : 49])],
})
