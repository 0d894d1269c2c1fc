import { expect, test } from 'vitest'
import { lastFilled } from './lastFilled.ts'

test('whoever fills up again is offered the machines of the last fillings before those of works', () => {
  const out = (machine_id?: string, activity_id?: string) => ({ direction: -1, machine_id, activity_id })
  const moves = [out('sprayer', 'work'), out('zetor'), out(), { direction: 1, machine_id: 'cistern' }, out('zetor')]
  expect(lastFilled(moves)).toEqual(['zetor', 'sprayer'])
  expect(lastFilled([...moves, out('loader'), out('liaz')])).toEqual(['zetor', 'loader', 'liaz'])
})
