// For tests of what is sown: crops of the register, and works that have sown them.
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'

export const names = {
  96: 'Ječmen jarní',
  105: 'Pšenice ozimá',
  97: 'Ječmen ozimý',
  260: 'Řepka ozimá',
  93: 'Vojtěška setá',
  417: 'Hrách setý',
  433: 'Kukuřice',
}
export type SownCrop = keyof typeof names

/**
 * Object.entries turns the numeric keys into strings, which is also what `sowing` writes as
 * input_id, so crop 105 is found as '105'.
 */
export function knowSownCrops(): void {
  for (const [_id, name] of Object.entries(names)) EagriCrops.insert({ _id, 'lpi:ID': _id, 'lpi:NAZEV': name })
}

/**
 * Without a zone the time is read as local, so the calendar day stays the one given.
 */
export const at = (day: string) => new Date(`${day}T09:00:00`)

/**
 * Both ends are nine o'clock of the day, and hectares left out count as 10.
 */
export const sowing = (fieldId: string, crop: SownCrop, day: string, hectares = 10) => ({
  activity_type: 'planting',
  done: true,
  from_date: at(day),
  to_date: at(day),
  land_areas: [{ land_area_id: fieldId, covered_area: hectares }],
  inputs: [{ input_type: 'crop', input_id: String(crop), input_name: names[crop], store_item_id: '-1', dose: 1 }],
})
