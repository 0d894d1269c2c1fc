/*
 * Checks how the unit of a fuel entry decides the litres of an activity, and how an animal
 * registry answer becomes lists whose barn and category can be read back from one select value.
 */
import { expect, test } from 'vitest'
import { AnimalHelpers } from './feeding.ts'
import { Fuel } from './fuel.ts'

/**
 * Areas given as number, as text and not at all add up to 4 ha, so 12 l/ha makes 48 litres.
 */
const land_areas = [{ covered_area: 2.5 }, { covered_area: '1.5' }, {}]

test.each([
  ['per hectare', { consumed: 12, unit: 'l/ha' }, undefined, 48],
  ['per 100 km', { consumed: 30, unit: 'l/100km' }, 25_000, 7.5],
  ['per 100 km of nobody knows how many', { consumed: 30, unit: 'l/100km' }, undefined, undefined],
  ['in all', { consumed: 55, unit: 'l' }, 25_000, 55],
  ['nothing entered', {}, 25_000, undefined],
])('litres of an activity: %s', (_, fuel, distance, litres) => {
  const activity = { machine_id: 'm', fuel, distance, land_areas }
  expect(Fuel.getFuelConsumedFromActivity(activity)).toBe(litres)
  // Without a machine even entered litres count for nothing.
  expect(Fuel.getFuelConsumedFromActivity({ ...activity, machine_id: undefined })).toBeUndefined()
})

test('the registry of animals may answer with single records', () => {
  const category = { attributes: { Kod: '71', Popis: 'Dojnice' }, PrumernyDenniStav: '12.5' }
  // Provozovna, Staj and Kategorie are bare objects here; each must come out as a list of one.
  const answer = {
    KrmneDnyResult: { Provozovna: { RegistracniCislo: 'CZ123', Staj: { Staj: '4', Kategorie: category } } },
  }
  const [establishment] = AnimalHelpers.getNormalizedFeedingDaysResponse(answer)
  expect(establishment).toEqual({ RegistracniCislo: 'CZ123', Staj: [{ Staj: '4', Kategorie: [category] }] })

  const value = AnimalHelpers.getSelectValue(establishment!, establishment!.Staj![0]!, category)
  expect(AnimalHelpers.getBarnIdFromSelectValue(value)).toBe('CZ123/4')
  expect(AnimalHelpers.getFeedingCategoryIdFromSelectValue(value)).toBe('71')
})
