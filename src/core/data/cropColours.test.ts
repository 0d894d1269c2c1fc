/*
 * Checks the class and the map colours that a crop gets, first from the built-in table and then
 * from the farm's own choice, which an engine with a single document supplies.
 */
import { expect, test } from 'vitest'
import { collection, record, text } from '../../platform/data.ts'
import { setEngine } from '../../platform/documents/engine.ts'
import { CropColors } from './cropColours.ts'

// A number and its text give the same colours, and an unknown or absent crop gets the default
// ones.
test.each([
  ['105', 'yellow-grain-3', 'fbc02d', 'fdd835'],
  [105, 'yellow-grain-3', 'fbc02d', 'fdd835'],
  ['260', 'yellow accent-2', 'ffff00', '858500'],
  ['1', 'brown lighten-2', '4e342e', '382521'],
  ['450', 'grey', '222222', 'DDDDDD'],
  ['999', 'grey lighten-3', 'f44336', 'ae3027'],
  [undefined, 'grey lighten-3', 'f44336', 'ae3027'],
])('crop %s', (id, classes, fillColor, strokeColor) => {
  expect(CropColors.getById(id)).toBe(classes)
  expect(CropColors.getFieldColorByCropId(id)).toEqual({ fillColor, strokeColor })
})

test('the farm chooses another colour for a crop', () => {
  collection('Orvana.CropsColors', record({ crop_id: text(), color: text() }))
  // Nothing sets the engine back, so this test stays last.
  setEngine({ find: () => [{ _id: '1', crop_id: '105', color: '#12ab34' }] } as never)
  expect(CropColors.getById('105')).toBe('field-color--12ab34')
  expect(CropColors.getFieldColorByCropId('105')).toEqual({ fillColor: '12ab34', strokeColor: '0d7a25' })
})
