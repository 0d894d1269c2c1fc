import { expect, test } from 'vitest'
import { typedFuel } from './typedFuel.ts'

interface Stored {
  consumed?: number | null | undefined
  unit?: string | null | undefined
}
/** Litres are typed, a unit is picked, and both at once are put there by the form. */
type Step = number | null | string | Stored
const usual = { consumed: 21, unit: 'l/ha' }
test.each<[string, Stored, Step[], string, type?: string]>([
  ['litres from the pump', { unit: 'l/ha' }, [1, 15, 150], '150 l'],
  ['what a hectare takes', { unit: 'l/ha' }, [2, 28], '28 l/ha'],
  ['litres from the pump in place of the usual ones', { consumed: 18, unit: 'l/ha' }, [150], '150 l'],
  ['fewer litres from the pump, corrected', { unit: 'l/ha' }, [150, 15, null, 5, 50], '50 l'],
  ['litres from the pump for a small field', { unit: 'l/ha' }, [5, 50], '50 l'],
  ['litres from the pump for rolling', { unit: 'l/ha' }, [3, 30], '30 l', 'tilling_8'],
  ['litres for a hectare of rolling after a slip', { unit: 'l/ha' }, [5, 50, 5], '5 l/ha', 'tilling_8'],
  ['litres for a hectare after a slip that was emptied', { unit: 'l/ha' }, [50, null, 5], '5 l/ha', 'tilling_8'],
  ['fewer litres from the pump than a slip', { unit: 'l/ha' }, [500, 50], '50 l', 'tilling_8'],
  ['litres in all once he has picked them for a slip', { unit: 'l/ha' }, [50, 'l', 5], '5 l', 'tilling_8'],
  ['fewer litres of another record', { unit: 'l/ha' }, [50, { consumed: 60, unit: 'l' }, 5], '5 l', 'tilling_8'],
  ['litres for each hectare, by his own word', { unit: 'l/ha' }, [150, 'l/ha', 155], '155 l/ha'],
  ['litres in all, by his own word', { unit: 'l/ha' }, ['l', 150, 15], '15 l'],
  ['a correction of what a forest mulcher takes', { consumed: 90, unit: 'l/ha' }, [null, 9, 95], '95 l/ha'],
  ['fewer litres of a work that was told in litres', { consumed: 150, unit: 'l' }, [15], '15 l'],
  ['litres from the pump once a machine has been chosen', { unit: 'l/ha' }, [150, null, usual, 1, 15, 150], '150 l'],
  ['the same where he had picked litres', { unit: 'l/ha' }, ['l', 150, null, usual, 150], '150 l'],
  ['litres from the pump for rolling in place of the usual ones', usual, [1, 15, 150], '150 l', 'tilling_8'],
  ['a correction of what rolling takes', usual, [2, 25], '25 l/ha', 'tilling_8'],
  ['a comma that was forgotten', { unit: 'l/ha' }, [15, 155, 15, 15.5], '15.5 l/ha'],
  ['a drive', { unit: 'l/100km' }, [70], '70 l/100km'],
])('%s: the form holds what was meant', (_, stored, steps, meant, type = 'tilling_2') => {
  let fuel = stored
  const typing = typedFuel(
    () => type,
    () => fuel,
  )
  const told = (step: Step) =>
    typeof step === 'string' ? typing.pick(step) : typeof step === 'number' || !step ? typing.type(step) : step
  for (const step of steps) fuel = { ...fuel, ...told(step) }
  expect(`${fuel.consumed} ${fuel.unit}`).toBe(meant)
})
