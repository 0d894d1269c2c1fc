import { EagriCrops } from '../../../eagri/data/codeLists/crops.ts'

const MOST = 9

/** Names of crops that hold what somebody types as the name of a new one, whatever its capitals. */
export function likeCrops(text: string, except?: string): string[] {
  const part = text.trim().toLowerCase()
  if (!part) return []
  const names = EagriCrops.find({ archived: null })
    .frozen()
    .filter(crop => crop._id !== except)
    .flatMap(crop => crop['lpi:NAZEV'] ?? [])
  return [...new Set(names)].filter(name => name.toLowerCase().includes(part)).slice(0, MOST)
}
