import type { Selector } from '../../platform/data.ts'

/** By the ids of attributes what their values should be. */
export type Wanted = Readonly<Record<string, unknown>> | null | undefined

/** What is typed into a filter finds the same word in small letters, in capitals, and as it begins a sentence. */
function spellings(typed: string): string[] {
  const text = typed.trim()
  if (!text) return []
  const [small, large] = [text.toLowerCase(), text.toUpperCase()]
  return [...new Set([text, small, large, large.slice(0, 1) + small.slice(1)])]
}

/** Of a list any value suffices; what is empty asks for nothing. */
export function getQueryFromCustomAttributes(values: Wanted): Selector {
  const asked = Object.entries(values ?? {})
    .map(([id, value]) => [id, typeof value === 'string' ? spellings(value) : value] as const)
    .filter(([, value]) => (Array.isArray(value) ? value.length : value))
  return Object.fromEntries(
    asked.map(([id, value]) => [`custom_attributes.${id}`, Array.isArray(value) ? { $in: value as unknown[] } : value]),
  )
}
