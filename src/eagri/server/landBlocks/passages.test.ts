import { expect, test } from 'vitest'
import type { Field } from '../../../fields/data/fields.ts'
import { passagesOf } from './passages.ts'

const fieldsOf = (sizes: Record<string, number>, more: (name: string) => object) =>
  Object.entries(sizes).map(([name, size]) => ({ _id: name, name, size, ...more(name) }) as Field)

test.each<[what: string, now: Record<string, number>, given: number[], had?: number]>([
  ['its land', { I: 10, III: 10 }, [2, 2]],
  ['a part of it', { I: 9, III: 9 }, [1, 1]],
  ['its land and other', { I: 12, III: 12 }, [2, 2]],
  ['its land and some of their neighbour', { I: 14, III: 6 }, [4]],
  ['a part of it, though there is only one', { I: 9 }, [1]],
  ['nothing, though there is only one', { I: 7 }, []],
  ['a part of it, though that is little of a large one', { I: 41 }, [1], 40],
])('of a removed field of 4 ha those beside it have %s', (_, now, given, had = 8) => {
  const former = fieldsOf({ II: 4, ...Object.fromEntries(Object.keys(now).map(name => [name, had])) }, () => ({}))
  const made = fieldsOf(now, name => ({ _id: `${name} since`, previous_field_id: name }))
  const passage = passagesOf(former, made).find(({ from }) => from[0]?.name === 'II')
  expect(passage?.to.map(({ size }) => size)).toEqual(given)
})
