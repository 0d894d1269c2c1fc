import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'

/** For tests, which read better with crops of their own: puts them into the register. */
export function knowCrops(...names: string[]): void {
  for (const name of names) EagriCrops.insert({ _id: name, 'lpi:ID': name, 'lpi:NAZEV': name })
}
