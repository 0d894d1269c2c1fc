import type { AnyField, Field, ListField, Presence, RecordField } from './fields.ts'

/** What a field says to the compiler alone. */
export declare const doc: unique symbol
export declare const input: unique symbol
export declare const presence: unique symbol
export declare const inner: unique symbol

export type Fields = { [name: string]: AnyField }

/** The type of what a schema describes. */
export type Doc<F extends AnyField> = F[typeof presence] extends 'optional' ? F[typeof doc] | undefined : F[typeof doc]

/** The type of what may be given: fields with a default may be missing, and null empties an optional one. */
export type Input<F extends AnyField> = F[typeof presence] extends 'required'
  ? F[typeof input]
  : F[typeof input] | null | undefined

/** One object type in place of several joined; the detour has an editor show its members and not this name. */
type Plain<T> = T extends infer One ? { [K in keyof One]: One[K] } : never

export type DocOf<F extends Fields> = Plain<
  { [K in keyof F as F[K][typeof presence] extends 'optional' ? never : K]: F[K][typeof doc] } & {
    [K in keyof F as F[K][typeof presence] extends 'optional' ? K : never]?: F[K][typeof doc]
  }
>

export type InputOf<F extends Fields> = Plain<
  { [K in keyof F as F[K][typeof presence] extends 'required' ? K : never]: F[K][typeof input] } & {
    [K in keyof F as F[K][typeof presence] extends 'required' ? never : K]?: F[K][typeof input] | null
  }
>

/** Every dotted path of a record; the entries of a list are its member `$`. */
export type Path<F extends Fields> = {
  [K in keyof F & string]: K | `${K}.${Path<F[K][typeof inner]>}`
}[keyof F & string]

type Head<P extends string> = P extends `${infer H}.${string}` ? H : P
type Rest<P extends string, K extends string> = P extends `${K}.${infer R}` ? R : never

/** The members that the paths name, records and lists on the way cut down to what is named in them. */
export type Picked<F extends Fields, P extends string> = {
  [K in keyof F & Head<P>]: K extends P ? F[K] : Narrowed<F[K], Rest<P, K>>
}

type Narrowed<X extends AnyField, P extends string> = X[typeof inner] extends { $: infer Item extends AnyField }
  ? ListField<P extends '$' ? Item : Narrowed<Item, Rest<P, '$'>>, X[typeof presence]>
  : RecordField<Picked<X[typeof inner], P>, X[typeof presence]>

/** The field at a path, as one that is asked for by itself and so must be there. */
export type At<F extends Fields, P extends string> = P extends keyof F
  ? With<F[P], 'required'>
  : P extends `${infer H}.${infer R}`
    ? At<F[H][typeof inner], R>
    : never

type With<X extends AnyField, P extends Presence> = X[typeof inner] extends { $: infer Item extends AnyField }
  ? ListField<Item, P>
  : X extends { fields: infer F extends Fields }
    ? RecordField<F, P>
    : Field<X[typeof doc], P, X[typeof input]>

export type Optional<F extends Fields> = { [K in keyof F]: With<F[K], 'optional'> }

export type Extended<F extends Fields, G extends Fields> = Plain<Omit<F, keyof G> & G>
