/** By the land registry's number of the land use: arable land, grassland, grass on arable land. */
const colours = new Map([
  [2, { color: '#764134', outlineColor: '#764134' }],
  [7, { color: '#009900', outlineColor: '#009900' }],
  [11, { color: '#009900', outlineColor: '#764134' }],
])

/** Nothing for the other uses: who draws them has a colour for the rest. */
export function getFieldColors(landUse: string | number | null | undefined) {
  return colours.get(Number(landUse))
}
