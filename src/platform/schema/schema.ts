import { type AnyField, Field, ListField, RecordField } from './fields.ts'
import type { Shape } from './geometry.ts'
import type { Fields } from './types.ts'

export type { CleanOptions } from './clean.ts'
export { type Detail, SchemaError } from './error.ts'
export type { AnyField, Choice, Field, Hint, Kind, ListField, Presence, RecordField, Rules } from './fields.ts'
export { Patterns } from './patterns.ts'
export { smallerThan } from './sizes.ts'
export type { Doc, Fields, Input } from './types.ts'

/** Any record, whatever its fields. */
export type AnyRecord = AnyField & { readonly fields: Fields }

export const text = () => new Field<string>('text')
export const number = () => new Field<number>('number')
export const whole = () => new Field<number>('whole')
export const date = () => new Field<Date>('date')
export const flag = () => new Field<boolean>('flag')

/** An object whose keys nobody checks, of `most` characters; a type that is named for it is the writer's promise. */
export function free(most?: number): Field<Record<string, unknown>>
export function free<T extends object>(most?: number): Field<T>
export function free(most?: number): Field<object> {
  return new Field('free', most ? { max: most } : {})
}

export function anything(most?: number): Field<unknown>
export function anything<T>(most?: number): Field<T>
export function anything(most?: number): Field<unknown> {
  return new Field('any', most ? { max: most } : {})
}

/** A GeoJSON geometry, of the named kinds alone if any are named. */
export function geometry(): Field<Shape>
export function geometry<K extends Shape['type']>(...kinds: K[]): Field<Extract<Shape, { type: K }>>
export function geometry(...kinds: string[]): Field<Shape> {
  return new Field('geometry', kinds.length ? { shapes: kinds } : {})
}

export const list = <Item extends AnyField>(item: Item) => new ListField<Item>('list', { inner: { $: item } })

export const record = <F extends Fields>(fields: F) => new RecordField<F>('record', { inner: fields })
