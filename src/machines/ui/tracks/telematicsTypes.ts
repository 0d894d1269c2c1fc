/*
 * Lists what a GPS unit can measure and gives each measurement a menu text, a colour and a unit.
 */
import { textTable } from '../../../platform/data.ts'

const ids = ['speed', 'alt', 'fuel', 'mrpm', 'mtemp', 'accel'] as const
/** What a GPS unit measures; each names the field of a sample. */
export type TelematicsType = (typeof ids)[number]
export const telematicsTypes: readonly TelematicsType[] = ids

const nameIn = textTable('machines.telematics.menu.', ['speed', 'alt', 'fuel', 'mrpm', 'mtemp', 'accel'])
/** As menus call it. */
export const nameOfType = (type: TelematicsType): string => nameIn(type)

export interface TypeLook {
  colour: string
  unit: string
}
/**
 * The unit is empty for `accel`, so whoever appends it must cope with no text.
 */
const looks: Readonly<Record<string, TypeLook>> = {
  speed: { colour: '#3367d6', unit: 'km/h' },
  alt: { colour: '#4fb6ff', unit: 'mnm' },
  accel: { colour: '#f58c00', unit: '' },
  mrpm: { colour: '#3367d6', unit: 'rpm' },
  fuel: { colour: '#000000', unit: 'l' },
  mtemp: { colour: '#F00000', unit: '°C' },
}
/**
 * Takes a plain string: 'fuel' gives black with 'l', and a name absent from the table gets black
 * with no unit instead of undefined.
 */
export const lookOfType = (type: string): TypeLook => looks[type] ?? { colour: 'black', unit: '' }
