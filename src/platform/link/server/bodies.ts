import type { Cursor } from '../../documents/collection.ts'
import type { Values } from '../../methods/admission.ts'
import type { Method } from '../../methods/method.ts'
import type { Publication } from '../../methods/publication.ts'
import type { AnyField } from '../../schema/schema.ts'

type Body = (...args: unknown[]) => unknown
type Cursors = Cursor<never> | readonly Cursor<never>[] | undefined
export interface Source {
  give(...args: unknown[]): Cursors
  ownership: Ownership
}

/**
 * Whose documents a publication may send: the caller's farm's, also those shared by all, or what its own query says
 * (for colleagues, the public widget, the back office).
 */
type Ownership = 'own' | 'own and shared' | 'as asked'

const answers = new Map<string, Body>()
const sources = new Map<string, Source>()

/** Gives a method that runs on the server alone its body, which may wait. */
export function answer<A extends readonly AnyField[], R>(
  method: Method<A, R>,
  body: (...args: Values<A>) => R | Awaited<R> | Promise<Awaited<R>>,
): void {
  if (answers.has(method.name)) throw new Error(`${method.name} has two bodies`)
  answers.set(method.name, body as unknown as Body)
}

/** Says which documents a publication sends; the ownership condition is added to each query. */
export function publish<A extends readonly AnyField[]>(
  publication: Publication<A>,
  give: (...args: Values<A>) => unknown,
  ownership: Ownership = 'own',
): void {
  if (sources.has(publication.name)) throw new Error(`${publication.name} is published twice`)
  sources.set(publication.name, { give: give as unknown as Source['give'], ownership })
}

export const answerTo = (method: string): Body | undefined => answers.get(method)
export const sourceOf = (publication: string): Source | undefined => sources.get(publication)
