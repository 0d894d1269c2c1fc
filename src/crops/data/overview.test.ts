/*
 * Checks the rows and the exact CSV text made from crops and their fields, both crop by crop and
 * summed by cadastral area. The small builders below derive each crop's count and hectares from
 * its fields, so totals and parts agree. Quotes, decimal commas and line ends are compared
 * literally.
 */
import { expect, test } from 'vitest'
import type { CropCoverage } from '../../fields/data/fieldCrops.ts'
import { cropsCsv, cropsInAreas, cropsInAreasCsv, cropsWithFieldsCsv } from './overview.ts'

/**
 * Without a zip the municipality is left out altogether, and the CSV then has an empty last
 * column.
 */
const field = (name: string, size: number, KUKOD: string, KUNAZEV: string, zip?: string) => ({
  _id: name,
  name,
  size,
  land_area: { ZKOD: '1201', CTVEREC: '560-1120', district: { KUKOD, KUNAZEV, ...(zip && { municipality: { zip } }) } },
})
const crop = (crop_id: string, crop_name: string, land_areas: CropCoverage['land_areas'], group?: string) => ({
  crop_id,
  crop_name,
  crop_group_name: group,
  land_areas,
  fields_sum: land_areas.length,
  land_area_ha: land_areas.reduce((sum, { size }) => sum + size, 0),
})
const wheat = crop('105', 'Pšenice', [
  field('U "lípy"', 1.234565, '700', 'Lhota', '580 01'),
  field('Niva', 3, '90', 'Ves'),
])
const own = crop('orvana_konopi', 'Konopí', [field('Luh', 0.1, '90', 'Ves'), field('Háj', 0.2, '90', 'Ves')], 'Přadné')
const rape = crop('98', 'Řepka', [field('Lán', 12.5, '700', 'Lhota')])
const all = [wheat, own, rape]

test('crops go out with their fields, each by its own tick', () => {
  // The crop's own row has the sum, 1.234565 + 3 = 4.234565, rounded to five decimals; the quotes
  // in the field's name are dropped.
  expect(cropsWithFieldsCsv([wheat])).toBe(
    '"Parcela";"Plodina";"Výměra";\n' +
      '"";"Pšenice";4,23457;\n' +
      '"U lípy (1201 560-1120)";"Pšenice";1,23457;\n' +
      '"Niva (1201 560-1120)";"Pšenice";3;\n',
  )
  // Here the crop's total is left out though one of its fields stays.
  const chosen = {
    crop: () => false,
    field: (_: CropCoverage, { name }: { name: string | undefined }) => name === 'Niva',
  }
  expect(cropsWithFieldsCsv([wheat], chosen)).toBe(
    '"Parcela";"Plodina";"Výměra";\n"Niva (1201 560-1120)";"Pšenice";3;\n',
  )
})

test('a field that is no part of a land block goes out by its name alone', () => {
  const drawn = { _id: 'a', name: 'Velké', size: 2, land_area: {} } as CropCoverage['land_areas'][number]
  expect(cropsWithFieldsCsv([crop('98', 'Řepka', [drawn])])).toContain('\n"Velké";"Řepka";2;\n')
})

test('crops go out alone', () => {
  expect(cropsCsv([rape])).toBe('"Plodina";"Výměra";\n"Řepka";12,5;\n')
})

// Codes compare as numbers: 98 comes before 105, and area 90 before 700, which as text would be
// the other way round.
test('by cadastral areas hectares are added up and written in full, equal rows stay in the order of their codes', () => {
  expect(cropsInAreas(all).map(row => [row.cropName, row.cadastralAreaName, row.area])).toEqual([
    ['Řepka', 'Lhota', 12.5],
    ['Pšenice', 'Ves', 3],
    ['Pšenice', 'Lhota', 1.234565],
    ['Konopí', 'Ves', 0.1 + 0.2],
  ])
  // Sorted downwards by area name, Ves precedes Lhota, and 0.1 + 0.2 is written as 0,3.
  expect(cropsInAreasCsv(cropsInAreas(all), 'cadastralAreaName', true)).toBe(
    '"Plodina";"Skupina plodin";"Plocha [ha]";"Obec";"PSČ"\n' +
      '"Pšenice";"";3;"Ves";""\n' +
      '"Konopí";"Přadné";0,3;"Ves";""\n' +
      '"Řepka";"";12,5;"Lhota";""\n' +
      '"Pšenice";"";1,234565;"Lhota";"580 01"',
  )
  // Without rows the heading still ends its line, whereas the last row above does not.
  expect(cropsInAreasCsv([], 'area', false)).toBe('"Plodina";"Skupina plodin";"Plocha [ha]";"Obec";"PSČ"\n')
})
