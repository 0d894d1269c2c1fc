import { expect, test } from 'vitest'
import { typedFuel } from './typedFuel.ts'

type Step = number | null | string
test.each<[string, { consumed?: number; unit: string }, Step[], string, type?: string]>([
  ['litres from the pump', { unit: 'l/ha' }, [1, 15, 150], '150 l'],
  ['what a hectare takes', { unit: 'l/ha' }, [2, 28], '28 l/ha'],
  ['litres from the pump in place of the usual ones', { consumed: 18, unit: 'l/ha' }, [150], '150 l'],
  ['fewer litres from the pump, corrected', { unit: 'l/ha' }, [150, 15, null, 5, 50], '50 l'],
  ['litres from the pump for a small field', { unit: 'l/ha' }, [5, 50], '50 l'],
  ['litres from the pump for rolling', { unit: 'l/ha' }, [3, 30], '30 l', 'tilling_8'],
  ['litres for each hectare, by his own word', { unit: 'l/ha' }, [150, 'l/ha', 155], '155 l/ha'],
  ['litres in all, by his own word', { unit: 'l/ha' }, ['l', 150, 15], '15 l'],
  ['a correction of what a forest mulcher takes', { consumed: 90, unit: 'l/ha' }, [null, 9, 95], '95 l/ha'],
  ['fewer litres of a work that was told in litres', { consumed: 150, unit: 'l' }, [15], '15 l'],
  ['a drive', { unit: 'l/100km' }, [70], '70 l/100km'],
])('%s: the form holds what was meant', (_, stored, steps, meant, type = 'tilling_2') => {
  let fuel: { consumed?: number | null | undefined; unit?: string | null | undefined } = stored
  const typing = typedFuel(
    () => type,
    () => fuel,
  )
  for (const step of steps) fuel = { ...fuel, ...(typeof step === 'string' ? typing.pick(step) : typing.type(step)) }
  expect(`${fuel.consumed} ${fuel.unit}`).toBe(meant)
})
