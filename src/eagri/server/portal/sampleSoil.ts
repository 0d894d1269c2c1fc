/*
 * Makes up soil test answers for the sample village from the blocks alone. Each block that is kept
 * gets two sampling rounds, whose numbers follow from its id, so the same block gives the same
 * answer at every call. The values are then looked up in the rating scales and nested into the
 * shape of the portal's answer.
 */
import { EagriGeometry, findFieldLabelPosition } from '../../../core/data/geometry/index.ts'
import type { SoilResult, SoilTests } from '../../data/portalAnswers.ts'
import type { VillageBlock } from './village.ts'

/** Least value of each rating, the best first. */
type Scale = readonly (readonly [least: number, rating: string])[]
const nutrients: readonly (readonly [factor: string, usual: number, scale: Scale])[] = [
  [
    'P',
    92,
    [
      [185, 'VV'],
      [116, 'V'],
      [81, 'D'],
      [51, 'VH'],
      [0, 'N'],
    ],
  ],
  [
    'K',
    214,
    [
      [420, 'VV'],
      [311, 'V'],
      [171, 'D'],
      [106, 'VH'],
      [0, 'N'],
    ],
  ],
  [
    'Mg',
    168,
    [
      [330, 'VV'],
      [266, 'V'],
      [161, 'D'],
      [106, 'VH'],
      [0, 'N'],
    ],
  ],
  [
    'Ca',
    2150,
    [
      [5400, 'VV'],
      [3301, 'V'],
      [2001, 'D'],
      [1101, 'VH'],
      [0, 'N'],
    ],
  ],
]
const acidity: Scale = [
  [7.3, 'A'],
  [6.6, 'N'],
  [5.6, 'SlaK'],
  [5.1, 'K'],
  [4.6, 'SilK'],
  [0, 'EK'],
]

/**
 * Takes the first step that the value reaches, so a scale must descend and end at 0; a negative
 * value or NaN finds no step and throws.
 */
const rated = (value: number, scale: Scale) => scale.find(([least]) => value >= least)![1]

/** The state comes every six years; liming and manure have done the soil good since the last time. */
function results(block: VillageBlock, round: number): SoilResult[] {
  // Between 0.70 and 1.29 of the usual value, plus 0.06 in the second round. Id 8120101 gives 37 %
  // 60, so 1.07, and P becomes 92 * 1.07 = 98, rated D.
  const change = 0.7 + ((Number(block.id) * 37) % 60) / 100 + round * 0.06
  const ph = Math.round((5.1 + ((Number(block.id) * 13) % 16) / 10 + round * 0.2) * 10) / 10
  return [
    { FAKTOR: 'pH/CaCl2', HODNOTA: String(ph), HODNOCENI: rated(ph, acidity) },
    ...nutrients.map(([FAKTOR, usual, scale]) => {
      const value = Math.round(usual * change)
      return { FAKTOR, HODNOTA: String(value), MJ: 'mg/kg', HODNOCENI: rated(value, scale) }
    }),
  ]
}

/** One sampling point in the middle of each larger block. */
export function soilTestsOf(blocks: readonly VillageBlock[]): SoilTests {
  const PUDNIBLOK = blocks.flatMap(block => {
    const place = findFieldLabelPosition(EagriGeometry.jstskWktToWgs84GeoJson(block.outline))
    if (!place || block.area < 2) return []
    const [lng = NaN, lat = NaN] = place.coordinates
    const MERENI = ['2018-10-09', '2024-10-15'].map((DATUM, round) => ({
      DATUM,
      KULTURA: block.grass ? '7' : '2',
      VYSLEDKY: { MERENI: results(block, round) },
    }))
    // Soil codes are compared as text: '72911' sorts before '73' and gives S, while '73716' sorts
    // after it and gives L.
    return [{ IDDPB: block.id, AZPBOD: [{ geometry: { lat, lng }, DRUHPUDY: block.soil < '73' ? 'S' : 'L', MERENI }] }]
  })
  return { item: { ZAVAZEK: { PUDNIBLOK } } }
}
