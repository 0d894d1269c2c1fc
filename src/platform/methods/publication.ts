/*
 * Builds a typed description of each publication and files it under its name in a map that other
 * modules can only read.
 */
import type { AnyField } from '../schema/schema.ts'
import type { Clean, Guarded, May, Values } from './admission.ts'

/** Names what the server may send; `publish` on the server says which documents these are. */
export interface Publication<A extends readonly AnyField[] = readonly AnyField[]> extends Guarded {
  readonly args: A
}

const everyPublication = new Map<string, Publication>()
export const publications: ReadonlyMap<string, Publication> = everyPublication

export function publication<const A extends readonly AnyField[] = readonly []>(
  name: string,
  settings: { args?: A; may: May<Values<A>>; clean?: Clean },
): Publication<A> {
  // Map.set would silently replace the earlier entry.
  if (everyPublication.has(name)) throw new Error(`There are two publications named ${name}`)
  // With `args` left out the list is empty, so `accepted` refuses any argument except null or
  // undefined.
  const made: Publication<A> = {
    name,
    args: settings.args ?? ([] as unknown as A),
    may: settings.may,
    clean: settings.clean ?? false,
  }
  everyPublication.set(name, made)
  return made
}
