import { expect, test } from 'vitest'
import { newlyChanged } from './newlyChanged.ts'

test('of what is told anew only the fields that have changed since are named', () => {
  const news = newlyChanged()
  const told = (count: number, ...fields: string[]) => news([{ farm: 'a', count, fields }])
  expect([
    // drawn already
    told(7, 'a', 'b'),
    told(7, 'a', 'b'),
    told(9, 'b', 'c', 'c'),
    // the link was lost meanwhile
    told(14, 'c', 'd', 'e'),
    // it is told for a moment that there is nothing
    news([]),
    told(15, 'd', 'e', 'f'),
  ]).toEqual([[], [], ['c'], 'all', [], ['f']])
})
