/*
 * Checks the types that schemas give to the compiler, for whole documents, for what may be given
 * and for parts cut out by path. `expectTypeOf` does nothing when run, so those expectations count
 * only where the types are checked too. The two schemas below are compared with shapes written out
 * by hand.
 */
import { expect, expectTypeOf, test } from 'vitest'
import {
  type AnyRecord,
  anything,
  date,
  type Doc,
  flag,
  free,
  geometry,
  type Input,
  list,
  number,
  record,
  text,
} from './schema.ts'

const Account = record({ username: text(), password: text().secret().optional() })

const Person = record({
  _id: text().optional(),
  name: text().label('person.name'),
  gender: text().allowed(['Male', 'Female']).optional(),
  year: number().default(() => 2024),
  archived: date().default(null),
  updated: date()
    .optional()
    .onSave(() => new Date()),
  emails: list(record({ address: text(), verified: flag() })),
  profile: record({ account: Account.optional(), layers: free() }).optional(),
  place: geometry('Point').optional(),
  rest: anything().optional(),
})

/**
 * Fields with a default are always in a document, so `year` and `archived` have no question mark.
 * `updated` has one because it is declared optional.
 */
interface PersonDoc {
  _id?: string
  name: string
  gender?: 'Male' | 'Female'
  year: number
  archived: Date | null
  updated?: Date
  emails: { address: string; verified: boolean }[]
  profile?: { account?: { username: string; password?: string }; layers: Record<string, unknown> }
  place?: { type: 'Point'; coordinates: number[] }
  rest?: unknown
}

test('a schema gives the type of its documents and of what may be given', () => {
  // `place` is left out of the exact comparison and is held to the looser one on the next line.
  expectTypeOf<Omit<Doc<typeof Person>, 'place'>>().toEqualTypeOf<Omit<PersonDoc, 'place'>>()
  expectTypeOf<Doc<typeof Person>>().toExtend<PersonDoc>()
  // `year` and `archived` may be missing as they have defaults, and null may be given for the
  // optional `gender`.
  expectTypeOf<{ name: string; emails: []; gender: null }>().toExtend<Input<typeof Person>>()
  expectTypeOf<ReturnType<typeof Person.clean>>().toEqualTypeOf<Doc<typeof Person>>()
  expectTypeOf(text().optional().clean('')).toEqualTypeOf<string | undefined>()
  expectTypeOf(Person).toExtend<AnyRecord>()
})

test('parts of a schema have the types of these parts', () => {
  const Part = Person.pick('name', 'emails.$.address', 'profile.account.username')
  // What was optional on the way to a picked path stays optional.
  type Part = { name: string; emails: { address: string }[]; profile?: { account?: { username: string } } }
  expectTypeOf<Doc<typeof Part>>().toEqualTypeOf<Part>()
  // A field asked for by itself loses its own optional mark, but `password` within it keeps one.
  const account = Person.field('profile.account')
  expectTypeOf<Doc<typeof account>>().toEqualTypeOf<{ username: string; password?: string }>()
  const address = Person.field('emails.$.address')
  expectTypeOf<Doc<typeof address>>().toEqualTypeOf<string>()
  const Longer = Account.omit('password').extend({ username: number(), note: text().optional() })
  expectTypeOf<Doc<typeof Longer>>().toEqualTypeOf<{ username: number; note?: string }>()
  const Change = Account.partial()
  expectTypeOf<Doc<typeof Change>>().toEqualTypeOf<{ username?: string; password?: string }>()
})

test('slips do not compile', () => {
  // @ts-expect-error a path that is not there
  expect(() => Person.pick('emails.$.adress')).toThrow('adress')
  // @ts-expect-error a field that is not there
  expect(() => Person.field('profile.acount')).toThrow('acount')
  // @ts-expect-error a missing field
  void ({ username: 'x' } satisfies Input<typeof Person>)
  // @ts-expect-error a misspelt key
  void ({ username: 'x', pasword: 'y' } satisfies Input<typeof Account>)
  // @ts-expect-error yes or no has no least value
  flag().min(1)
  // @ts-expect-error a default of another type
  number().default('1')
})
