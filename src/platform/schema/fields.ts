import { checked, examined } from './check.ts'
import { cleaned, type CleanOptions } from './clean.ts'
import type { Detail } from './error.ts'
import { fieldAt, picked } from './paths.ts'
import type {
  At,
  doc,
  DocOf,
  Extended,
  Fields,
  inner,
  input,
  InputOf,
  Optional,
  Path,
  Picked,
  presence,
} from './types.ts'

export type Kind = 'text' | 'number' | 'whole' | 'date' | 'flag' | 'free' | 'geometry' | 'list' | 'record' | 'any'

/** Whether a document has the field; 'filled' is one that may be missing when given, and then gets its value here. */
export type Presence = 'required' | 'optional' | 'filled'

export type Choice = { label: string; value: unknown }

/** What a generated form is told about a field. */
export interface Hint {
  hidden?: boolean
  options?: readonly Choice[] | (() => readonly Choice[])
  rows?: number
  placeholder?: string
  /** Text of the choice that stands for none; false leaves that choice out. */
  firstOption?: string | false
  kind?: string
  [other: string]: unknown
}

/** The record that a field stands in; a rule names the members it reads in the type of its parameter. */
export type Owner = Record<string, unknown>

type Rule = (value: never, owner: never) => true | string

/** All that was declared about a field, for whoever checks, stores or draws it. */
export interface Rules {
  optional?: boolean
  default?: unknown
  onSave?: (owner: never) => unknown
  /** What a new document gets when it is stored. */
  onInsert?: () => unknown
  label?: string
  allowed?: readonly unknown[]
  min?: number | Date
  max?: number | Date
  pattern?: RegExp
  secret?: boolean
  hint?: Hint
  requiredWhen?: (owner: never) => boolean
  checks?: readonly Rule[]
  /** Members of a record; of a list its entry, named `$`. */
  inner?: Fields
  /** A record that takes keys which nobody declared. */
  open?: boolean
  /** The kinds of geometry that are taken. */
  shapes?: readonly string[]
}

type Counted = string | number | readonly unknown[] | { coordinates: unknown }
type Limit<T> = T extends Date ? Date : T extends Counted ? number : never

/** What every field can do, whatever its type; short, as the compiler compares it with each field of each schema. */
export interface AnyField {
  readonly [doc]: unknown
  readonly [input]: unknown
  readonly [presence]: Presence
  readonly [inner]: Fields
  readonly kind: Kind
  readonly rules: Rules
  with(change: Rules): AnyField
  strict(value: unknown): unknown
  clean(value: unknown, options?: CleanOptions): unknown
  faults(value: unknown, options?: CleanOptions): Detail[]
  walk(visit: (field: AnyField, path: string) => void, above?: string): void
}

/** One declared value. Every method gives a new field, so declarations can be shared. */
export class Field<T, P extends Presence = 'required', I = T> implements AnyField {
  declare readonly [doc]: T
  declare readonly [input]: I
  declare readonly [presence]: P
  declare readonly [inner]: Record<never, never>

  readonly kind: Kind
  readonly rules: Rules

  constructor(kind: Kind, rules: Rules = {}) {
    this.kind = kind
    this.rules = rules
  }

  /** The same field with other rules. */
  with(change: Rules): this {
    const Same = this.constructor as new (kind: Kind, rules: Rules) => this
    return new Same(this.kind, { ...this.rules, ...change })
  }

  optional(): Field<T, 'optional', I> {
    return this.with({ optional: true }) as never
  }

  /** Fills the field when it is not given. A function is asked anew each time. */
  default(value: null): Field<T | null, 'filled', I>
  default(value: T | (() => T)): Field<T, 'filled', I>
  default(value: unknown): Field<T | null, 'filled', I> {
    return this.with({ default: value }) as never
  }

  /** Sets the value at every save, whatever was given. */
  onSave<O = Owner>(value: (owner: O) => T | undefined): Field<T, P extends 'optional' ? 'optional' : 'filled', I> {
    return this.with({ onSave: value }) as never
  }

  /** Fills the field when a new document is stored, and never in what somebody sends. */
  onInsert(value: () => T | undefined): Field<T, P extends 'optional' ? 'optional' : 'filled', I> {
    return this.with({ onInsert: value }) as never
  }

  /** An optional field that a document must have all the same when the condition holds for it. */
  requiredWhen<O = Owner>(condition: (owner: O) => boolean): Field<T, 'optional', I> {
    return this.with({ optional: true, requiredWhen: condition }) as never
  }

  /** A rule of the field's own, which answers with true or the key of the message. */
  check<O = Owner>(rule: (value: T, owner: O) => true | string): this {
    return this.with({ checks: [...(this.rules.checks ?? []), rule] })
  }

  allowed<const A extends T>(values: readonly A[]): Field<A, P> {
    return this.with({ allowed: values }) as never
  }

  /** Key of the text that names the field in messages and forms. */
  label(key: string): this {
    return this.with({ label: key })
  }

  hint(hint: Hint): this {
    return this.with({ hint: { ...this.rules.hint, ...hint } })
  }

  /** Least value, length of a text, or number of entries. */
  min(limit: Limit<T>): this {
    return this.with({ min: limit })
  }

  /** The same from above; of an outline its corners. What has no limit of its own gets the one in `sizes.ts`. */
  max(limit: Limit<T>): this {
    return this.with({ max: limit })
  }

  pattern(pattern: T extends string ? RegExp : never): this {
    return this.with({ pattern })
  }

  /** Marks what is stored encrypted and never published. */
  secret(): this {
    return this.with({ secret: true })
  }

  /**
   * Checks the value as it was sent: an undeclared key is a fault, defaults are not filled in, and null stays, so that
   * a caller can empty an optional field.
   */
  strict(value: unknown): P extends 'optional' ? I | null | undefined : I {
    return checked(this, value) as never
  }

  /** Leaves out what is not declared, trims, converts, fills in, and checks what comes out. */
  clean(value: unknown, options?: CleanOptions): P extends 'optional' ? T | undefined : T {
    return checked(this, cleaned(this, value, options)) as never
  }

  /** What `clean` would complain of. */
  faults(value: unknown, options?: CleanOptions): Detail[] {
    return examined(this, cleaned(this, value, options)).details
  }

  /** Visits every field below this one with its dotted path; `$` stands for the entries of a list. */
  walk(visit: (field: AnyField, path: string) => void, above = ''): void {
    for (const [name, field] of Object.entries(this.rules.inner ?? {})) {
      visit(field, above + name)
      field.walk(visit, `${above}${name}.`)
    }
  }
}

export class ListField<Item extends AnyField, P extends Presence = 'required'> extends Field<
  Item[typeof doc][],
  P,
  Item[typeof input][]
> {
  declare readonly [inner]: { $: Item }

  get item(): Item {
    return this.rules.inner!.$ as Item
  }

  override optional(): ListField<Item, 'optional'> {
    return super.optional() as never
  }

  override requiredWhen<O = Owner>(condition: (owner: O) => boolean): ListField<Item, 'optional'> {
    return super.requiredWhen(condition) as never
  }
}

export class RecordField<F extends Fields, P extends Presence = 'required'> extends Field<DocOf<F>, P, InputOf<F>> {
  declare readonly [inner]: F

  /** The record's own fields by name, to be spread into another record. */
  get fields(): F {
    return this.rules.inner as F
  }

  override optional(): RecordField<F, 'optional'> {
    return super.optional() as never
  }

  override requiredWhen<O = Owner>(condition: (owner: O) => boolean): RecordField<F, 'optional'> {
    return super.requiredWhen(condition) as never
  }

  extend<G extends Fields>(more: G | RecordField<G, Presence>): RecordField<Extended<F, G>, P> {
    return this.with({ inner: { ...this.fields, ...(more instanceof RecordField ? more.fields : more) } }) as never
  }

  omit<K extends keyof F & string>(...names: K[]): RecordField<Omit<F, K>, P> {
    const inner = Object.fromEntries(Object.entries(this.fields).filter(([name]) => !names.includes(name as K)))
    return this.with({ inner }) as never
  }

  /** Only the named fields: `pick('name', 'address.city', 'devices.$.code')`. */
  pick<K extends Path<F>>(...paths: K[]): RecordField<Picked<F, K>, P> {
    return picked(this, paths) as never
  }

  /** The same fields, none of them required and none filled in: what a partial change may hold. */
  partial(): RecordField<Optional<F>, P> {
    const rules = { optional: true, default: undefined, onInsert: undefined, requiredWhen: undefined }
    const inner = Object.fromEntries(Object.entries(this.fields).map(([name, field]) => [name, field.with(rules)]))
    return this.with({ inner }) as never
  }

  /** The field at a path, through records and lists: `field('profile.account')`, `field('emails.$')`. */
  field<K extends Path<F>>(path: K): At<F, K> {
    return fieldAt(this, path) as never
  }

  /** Two dates of the record: the second is not before the first. The fault stands at the second. */
  period(begin: keyof F & string, end: keyof F & string): this {
    const ends = this.fields[end] as unknown as Field<Date>
    const inOrder = (last: Date, owner: Owner) => {
      const first = owner[begin]
      return !(first instanceof Date) || last >= first || 'common.endsBeforeItBegins'
    }
    return this.with({ inner: { ...this.fields, [end]: ends.check(inOrder) } })
  }

  /** Lets keys pass that nobody declared. */
  open(): this {
    return this.with({ open: true })
  }
}
