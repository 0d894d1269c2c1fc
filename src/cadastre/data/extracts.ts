import { asList, type OneOrMany } from '../../core/data/registry.ts'

/**
 * A document of the cadastral office as it is stored: each element, attribute and text is a list, also where there is
 * only one. Elements have names in capitals, attributes in small letters.
 */
export type Extract = Record<string, unknown>

export const isElement = (value: unknown): value is Extract =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The text, or whatever else stands there, at the end of a path that takes the first of each list. */
export function getExtractValue<T = null>(
  path: readonly string[],
  object: unknown,
  defaultValue: T = null as T,
): unknown {
  if (!Array.isArray(path) || !path.length) return defaultValue
  let value = object
  for (const name of path as string[]) {
    const found = isElement(value) ? value[name] : undefined
    value = Array.isArray(found) ? (found as unknown[])[0] : undefined
    if (value === undefined || value === null) return defaultValue
  }
  return typeof value === 'string' ? value.trim() : value
}

export const textAt = (path: readonly string[], object: unknown): string => {
  const value = getExtractValue(path, object, '')
  return isElement(value) ? '' : String(value)
}

/** Every element at the end of a path, through all of each list. */
export function elementsAt(path: readonly string[], object: unknown): Extract[] {
  return path.reduce<Extract[]>(
    (level, name) => level.flatMap(element => elementsIn(element[name])),
    elementsIn([object]),
  )
}

const elementsIn = (value: unknown): Extract[] => (Array.isArray(value) ? value.filter(isElement) : [])

export type Written = string | number | null | undefined | readonly Written[] | { readonly [name: string]: Written }

/** The stored form of a document in which a single element, attribute or text need not be a list; gaps are left out. */
export function extractOf(document: { readonly [name: string]: Written }): Extract {
  const extract: Extract = {}
  for (const [name, value] of Object.entries(document)) {
    const values = asList(value as OneOrMany<Written>).filter(one => one !== null && one !== undefined)
    if (values.length) extract[name] = values.map(inLists)
  }
  return extract
}

const inLists = (value: Written): unknown =>
  typeof value === 'object' ? extractOf(value as { readonly [name: string]: Written }) : String(value)
