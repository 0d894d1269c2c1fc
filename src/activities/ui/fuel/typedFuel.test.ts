import { expect, test } from 'vitest'
import { typedFuel } from './typedFuel.ts'

type Step = number | null | string
test.each<[string, { consumed?: number; unit: string }, Step[], string]>([
  ['litres from the pump', { unit: 'l/ha' }, [1, 15, 150], '150 l'],
  ['what a hectare takes', { unit: 'l/ha' }, [2, 28], '28 l/ha'],
  ['litres from the pump in place of the usual ones', { consumed: 18, unit: 'l/ha' }, [150], '150 l'],
  ['a digit too many that is taken back', { unit: 'l/ha' }, [150, 15], '15 l/ha'],
  ['another amount after that from the pump', { unit: 'l/ha' }, [150, null, 12], '12 l/ha'],
  ['litres for each hectare, by his own word', { unit: 'l/ha' }, [150, 'l/ha', 155], '155 l/ha'],
  ['litres in all, by his own word', { unit: 'l/ha' }, ['l', 150, 15], '15 l'],
  ['a correction of what a forest mulcher takes', { consumed: 90, unit: 'l/ha' }, [null, 9, 95], '95 l/ha'],
  ['fewer litres of a work that was told in litres', { consumed: 150, unit: 'l' }, [15], '15 l'],
  ['a drive', { unit: 'l/100km' }, [70], '70 l/100km'],
])('%s: the form holds what was meant', (_, stored, steps, meant) => {
  let fuel: { consumed?: number | null | undefined; unit?: string | null | undefined } = stored
  const typing = typedFuel(
    () => fuel,
    () => true,
  )
  for (const step of steps) fuel = { ...fuel, ...(typeof step === 'string' ? typing.pick(step) : typing.type(step)) }
  expect(`${fuel.consumed} ${fuel.unit}`).toBe(meant)
})
