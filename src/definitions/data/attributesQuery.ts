import type { Selector } from '../../platform/data.ts'

/** By the ids of attributes what their values should be. */
export type Wanted = Readonly<Record<string, unknown>> | null | undefined

/** A text is found however it is typed, as it is among the machines. */
const alike = (typed: string) => typed.trim() && { $alike: typed.trim().replace(/\s+/g, ' ') }

/** Of a list any value suffices; what is empty asks for nothing. */
export function getQueryFromCustomAttributes(values: Wanted): Selector {
  const asked = Object.entries(values ?? {})
    .map(([id, value]) => [id, typeof value === 'string' ? alike(value) : value] as const)
    .filter(([, value]) => (Array.isArray(value) ? value.length : value))
  return Object.fromEntries(
    asked.map(([id, value]) => [`custom_attributes.${id}`, Array.isArray(value) ? { $in: value as unknown[] } : value]),
  )
}
