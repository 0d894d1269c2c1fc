import { latinise } from '../../../platform/data.ts'

const isText = (value: unknown) => typeof value === 'string'
const plain = (text: string) => latinise(text).trim()
type Values = Readonly<Record<string, unknown>>

/** Every attribute that is asked for has the value; of several values, chosen or held, one in common is enough. */
export function hasAttributes(record: { custom_attributes?: unknown }, asked: Values | null | undefined): boolean {
  const held = record.custom_attributes as Values | null | undefined
  return Object.entries(asked ?? {}).every(([id, wanted]) => {
    if (!held) return false
    const value = held[id]
    if (Array.isArray(wanted)) return [value].flat().some(one => wanted.includes(one))
    return isText(value) && isText(wanted) ? plain(value) === plain(wanted) : value === wanted
  })
}

/** Nothing chosen leaves all of them. */
export const isAmong = (chosen: readonly string[] | null | undefined, value: string | null | undefined): boolean =>
  !chosen?.length || (!!value && chosen.includes(value))

/** By name or number plate, however it is typed. */
export const isCalled = (wanted: string, ...names: (string | null | undefined)[]): boolean =>
  latinise(names.join(' ')).includes(latinise(wanted).trim())
