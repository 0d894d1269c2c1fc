import { type Day, dayOf } from '../../core/data/dates.ts'
import { text, textTable } from '../../platform/data.ts'
import type { Field } from './fieldRecords.ts'
import type { LandArea } from './schemas/fields.ts'

/** What a farmer may say of land that no register describes; code, number and name are the land registry's. */
const uses = [
  { KULTURA: 'R', KULTURAID: '2', KULTURANAZEV: 'standardní orná půda' },
  { KULTURA: 'T', KULTURAID: '7', KULTURANAZEV: 'trvalý travní porost' },
  { KULTURA: 'S', KULTURAID: '6', KULTURANAZEV: 'ovocný sad' },
  { KULTURA: 'V', KULTURAID: '4', KULTURANAZEV: 'vinice' },
  { KULTURA: 'C', KULTURAID: '3', KULTURANAZEV: 'chmelnice' },
] as const

export type LandUse = (typeof uses)[number]['KULTURA']
const codes = ['R', 'T', 'S', 'V', 'C'] as const
export const GRASSLAND: LandUse = 'T'
export const landUse = () => text().allowed(codes).label('fields.page.landUse')

/** All that a land block says of its use, by any of it: files write the code, the number or the name. */
export function landUseOf(said: string | undefined): Pick<LandArea, 'KULTURA' | 'KULTURAID' | 'KULTURANAZEV'> {
  const wanted = said?.trim().toLowerCase()
  const use = uses.find(each => Object.values(each).some(value => value.toLowerCase() === wanted))
  return { ...use }
}

const names = textTable('fields.landUse.', ['R', 'T', 'S', 'V', 'C'])
export const landUseOptions = () => codes.map(value => ({ value, label: names(value) }))

/**
 * What the land registry says of a block holds, and the next update would bring it back; its map leaves out since when. What a
 * farmer has said himself he may correct.
 */
export function mayChooseLandUse({ land_area }: Pick<Field, 'land_area'>): boolean {
  const { KULTURAOD, KULTURANAZEV, UZIVATEL } = land_area ?? {}
  return !KULTURAOD && !(KULTURANAZEV && UZIVATEL?.IDUZIVATELE)
}

/** The field with what its land was used for on a day, as far as the registry has told of a change. */
export function withUseOn<F extends Pick<Field, 'land_area'>>(field: F, day: Day): F {
  const { former_use, KULTURAOD } = field.land_area ?? {}
  const isBefore = !!former_use && !!KULTURAOD && day < dayOf(KULTURAOD)
  return isBefore ? { ...field, land_area: { ...field.land_area, KULTURA: former_use } } : field
}

export const isGrassland = ({ land_area }: { land_area?: { KULTURA?: string | undefined } | undefined }): boolean =>
  land_area?.KULTURA === GRASSLAND
