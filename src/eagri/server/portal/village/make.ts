// Draws the sample village anew: node make.ts. What it writes is kept, so the program never draws.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { EagriGeometry, hectares } from '../../../../core/data/geometry/index.ts'
import type { Village, VillageBlock } from '../village.ts'
import {
  chances,
  distance,
  nearest,
  type OutlineWithHoles,
  patch,
  type GridPoint,
  type Ring,
  shared,
  squareMetres,
  strip,
  without,
  worn,
} from './shapes.ts'

/**
 * One sequence serves the woods, groves, pond, houses, seeds, slopes and soils in the order in
 * which they are evaluated. One more draw anywhere, such as another grove, shifts all that are
 * drawn after it and so moves the blocks.
 */
const chance = chances(1848)
const village: GridPoint = [-668_400, -1_129_500]
const at = (east: number, north: number): GridPoint => [village[0] + east, village[1] + north]

/** Blocks are small around the houses and large further out; what lies outside only bounds the village's land. */
function seeds(): GridPoint[] {
  const found: GridPoint[] = []
  for (let tries = 0; tries < 30_000; tries++) {
    const place = at((chance() - 0.5) * 5400, (chance() - 0.5) * 5000)
    // The gap that a new place needs grows with its own distance from the centre: 235 m there, 355
    // m at 1000 m out. A try that falls too close to a place already found is dropped, which is
    // why there are so many tries.
    const apart = 235 + 0.12 * distance(place, village)
    if (found.every(other => distance(other, place) > apart)) found.push(place)
  }
  return found
}
/**
 * Inside an ellipse around the centre that reaches 1750 m east and west and 1420 m north and
 * south.
 */
const isOurs = (place: GridPoint) => ((place[0] - village[0]) / 1750) ** 2 + ((place[1] - village[1]) / 1420) ** 2 < 1

const stream: Ring = [
  at(-2300, 900),
  at(-1500, 640),
  at(-900, 520),
  at(-420, 310),
  at(150, 330),
  at(700, 90),
  at(1300, -160),
  at(2400, -300),
]
const roads: Ring[] = [
  [at(-2400, -700), at(-1200, -330), at(-300, -40), at(0, 0), at(420, 60), at(1300, 420), at(2400, 700)],
  [at(0, 0), at(90, -600), at(-60, -1250), at(40, -2300)],
]
const tracks: Ring[] = [
  [at(-300, -40), at(-560, 620), at(-500, 1900)],
  [at(420, 60), at(820, -620), at(1500, -1300)],
  [at(150, 330), at(420, 900), at(380, 1900)],
]
const pond = patch(at(-560, 430), 330, 190, chance)
const woods = [patch(at(-1250, -930), 760, 520, chance), patch(at(1180, 930), 620, 430, chance)]
const groves = [at(900, 560), at(-900, -330), at(420, -1010), at(-1120, 900), at(1330, -560), at(-330, 1010)].map(
  place => patch(place, 46 + chance() * 40, 34 + chance() * 30, chance),
)
/**
 * Land that no block may cover. The strips get their full width in metres, so a road takes 9 m,
 * half of it on either side of its line.
 */
const taken: Ring[] = [
  patch(village, 560, 380, chance),
  pond,
  ...woods,
  ...groves,
  ...strip(curved(stream), 5),
  ...roads.flatMap(road => strip(curved(road), 9)),
  ...tracks.flatMap(track => strip(curved(track), 4)),
]

/**
 * A Catmull-Rom spline: the curve runs through each given point, with eight steps from one to the
 * next. At the ends, where a neighbour is lacking, the end point stands in for it. The last point
 * is added by itself, so the 8 points of the stream become 7 * 8 + 1 = 57.
 */
function curved(line: Ring): GridPoint[] {
  return line.flatMap((place, i) => {
    const next = line[i + 1]
    if (!next) return [place]
    const before = line[i - 1] ?? place
    const after = line[i + 2] ?? next
    return Array.from({ length: 8 }, (_, step) => {
      const s = step / 8
      const along = (k: 0 | 1) =>
        0.5 *
        (2 * place[k] +
          (next[k] - before[k]) * s +
          (2 * before[k] - 5 * place[k] + 4 * next[k] - after[k]) * s ** 2 +
          (3 * place[k] - before[k] - 3 * next[k] + after[k]) * s ** 3)
      return [along(0), along(1)] satisfies GridPoint
    })
  })
}

const least = 4000
const size = (parts: readonly OutlineWithHoles[]) => parts.reduce((sum, part) => sum + squareMetres(part), 0)

/** What a road or a stream cuts through becomes blocks of their own, but now and then the halves stay one. */
function blocksOf(land: Ring, i: number): OutlineWithHoles[][] {
  const parts = without(land, taken).filter(part => squareMetres(part) > 900)
  const large = parts.filter(part => squareMetres(part) > least)
  if (parts.length > 1 && i % 4 === 0) return size(parts) > least ? [parts] : []
  return large.map(part => [part])
}

/**
 * The mean of the outer ring's corners, not the centre of its area; holes do not count, and
 * closely set corners pull it towards them.
 */
const middleOf = ([outline]: OutlineWithHoles): GridPoint => {
  const sum = outline!.reduce<GridPoint>(([a, b], [x, y]) => [a + x, b + y], [0, 0])
  return [sum[0] / outline!.length, sum[1] / outline!.length]
}

const farms: Village['farms'] = [
  { id: '1201001', subject: '1000120011', name: 'Farma Horní Lhota', ic: '27481531' },
  { id: '1201002', subject: '1000120022', name: 'Karel Beneš', ic: '76543218' },
  { id: '1201003', subject: '1000120033', name: 'Agro Vysočina s.r.o.', ic: '00045675' },
  { id: '1201004', subject: '1000120044', name: 'Zemědělské družstvo Dolní Lhota', ic: '12345679' },
]
/**
 * In the order of the farms: the position of a yard here becomes the farm number of a block.
 */
const yards = [at(-250, 420), at(950, 200), at(-900, -700), at(450, -1050)]

/**
 * Line breaks in the text can fall inside a name, as in "Za Benešovým", so runs of white space are
 * joined into one space after the split.
 */
const names =
  `Za humny, U rybníka, Nad školou, Dlouhé lány, K lesu, Pod Skalkou, U Křížku, Na Vršku, Padělky, Čihadlo, Za
  Benešovým, Obecní louka, U Olší, Kopaniny, Na Strážnici, Lipová, Dolní louka, Pod Hrází, Zadní díly, Hliníky, U Boží
  muky, Na Pískách, Široké, Obecní, U Studánky, Klínek, Nivy, Pod Vsí, Za Kovárnou, Kamenice, Robotní, U Mlýna, Malé
  díly, Na Spáleném, U Trati, Větrník, Za Sušárnou, Panské, Rovina, Farářství, Vrchy, Ke Skalce, U Kapličky, Ovčín,
  Písečník, Chobot, Vinohrádek, Hranice, Přední díly, Na Drahách, U Lomu, Březina, Močidla, Trojice, Žlábky, Remízek,
  Dubová, Koňské, Stráň, U Hájenky, Loučky, Za Rybníčkem, Svatojánské, Cihelna, Jalovčí, Na Hatích, Podlesí, Zátiší,
  Krásná vyhlídka, Pastviska, Selské, Na Bahnech, Draha, Ostrůvek, Suchý kout, Záhumenky, Bačova louka, Kouty, Úvoz,
  Travnatka, Pod Oborou, Na Jedlí, Luh, Valcha, Topol, Osiky, Křib, U Obrázku, Na Lánech, Lada`
    .split(',')
    .map(name => name.trim().replace(/\s+/g, ' '))

/**
 * WKT wants closed rings, so the first corner is repeated at the end of each.
 */
const wkt = (parts: readonly OutlineWithHoles[]) => {
  const text = (ring: Ring) => `(${[...ring, ring[0]!].map(([x, y]) => `${x.toFixed(2)} ${y.toFixed(2)}`).join(', ')})`
  const each = parts.map(part => `(${part.map(text).join(', ')})`)
  return each.length > 1 ? `MULTIPOLYGON (${each.join(', ')})` : `POLYGON ${each[0]}`
}
const round = (value: number, places = 2) => Math.round(value * 10 ** places) / 10 ** places

/** Land south of this line belongs to the next cadastral area. */
const southern: Ring = [
  at(-3000, -760),
  at(-800, -700),
  at(600, -820),
  at(3000, -700),
  at(3000, -4000),
  at(-3000, -4000),
]

const places = seeds()
/**
 * Places outside are dropped only after the land is divided; without them the outermost blocks
 * would spread outwards. Each worn edge omits its last corner, which the next edge begins with, so
 * the ring has no doubled corners.
 */
const drawn = nearest(places, 1500).flatMap((corners, i) => {
  if (!isOurs(places[i]!)) return []
  return blocksOf(
    corners.flatMap((corner, k) => worn(corner, corners[(k + 1) % corners.length]!)),
    i,
  )
})

/**
 * Last number given out in each kilometre row of a map square, so that codes do not repeat within
 * a square.
 */
const codes = new Map<string, number>()
const blocks = drawn.map((parts, i): VillageBlock => {
  const middle = middleOf(parts[0]!)
  // A middle at -668400, -1129500 lies in square 660-1120 and in row 9, so the first block there
  // gets the code 901, perhaps with a suffix.
  const square = `${Math.floor(-middle[0] / 10_000) * 10}-${Math.floor(-middle[1] / 10_000) * 10}`
  const row = Math.floor((-middle[1] % 10_000) / 1000)
  const code = (codes.get(square + row) ?? 0) + 1
  codes.set(square + row, code)
  const outline = wkt(parts)
  const area = round(hectares(EagriGeometry.jstskWktToWgs84GeoJson(outline)))
  const south = round(parts.reduce((sum, part) => sum + shared(part, southern), 0) / 10_000)
  // The remainder, so that both shares add up to the block's area even though the southern one is
  // measured in the flat grid. Shares of 0.05 ha or less are left out below.
  const north = round(area - south)
  // Measured from corner to corner, not to the nearest point of an edge, and to the middle line of
  // the stream rather than its bank.
  const water = Math.min(...[...curved(stream), ...pond].flatMap(place => parts.flat(2).map(p => distance(place, p))))
  // The block goes to the farm with the nearest yard, but one in seven goes to the second nearest,
  // which mixes the farms' land.
  const nearby = yards.map(yard => distance(yard, middle))
  return {
    id: String(8_120_101 + i * 7),
    code: `${row}${String(code).padStart(2, '0')}${i % 5 === 3 ? '/1' : ''}`,
    square,
    farm: nearby.indexOf(nearby.toSorted((a, b) => a - b)[i % 7 === 2 ? 1 : 0]!),
    name: `Díl ${i + 1}`,
    grass: (water < 25 && area < 9) || area < 1.2,
    area,
    districts: [
      ...(north > 0.05 ? [['643205', 'Horní Lhota', north] as const] : []),
      ...(south > 0.05 ? [['643211', 'Dolní Lhota', south] as const] : []),
    ],
    perimeter: Math.round(
      parts.flat().reduce((sum, ring) => sum + ring.reduce((s, p, k) => s + distance(p, ring.at(k - 1)!), 0), 0),
    ),
    water: Math.round(water),
    height: Math.round(538 + (middle[1] - village[1]) / 38 + (middle[0] - village[0]) / 90),
    slope: round(1.4 + chance() * 5.8, 1),
    soil: ['72911', '75011', '72914', '76811', '73716'][Math.floor(chance() * 5)]!,
    step: i % 6,
    outline,
  }
})

// the names are given from the houses outwards
const near = (block: VillageBlock) => distance(village, middleOf(drawn[blocks.indexOf(block)]![0]!))
/**
 * The sorted list is a copy but holds the same block objects, so naming them here changes what is
 * written out. Farm 0 gets the first names; blocks beyond the end of the list keep their "Díl"
 * number.
 */
const called = blocks.toSorted((a, b) => a.farm - b.farm || near(a) - near(b))
called.forEach((block, i) => (block.name = names[i] ?? block.name))
/**
 * The second name, "U rybníka", moves to a ploughed block of farm 0 less than 25 m from water. If
 * there is none, the block is swapped with itself and nothing changes.
 */
const byPond = called.find(({ farm, water, grass }) => farm === 0 && water < 25 && !grass) ?? called[1]!
const formerly = called[1]!
;[byPond.name, formerly.name] = [formerly.name, byPond.name]

/**
 * One block to a line, so that a comparison of two drawings shows which blocks differ.
 */
const lines = blocks.map(block => `    ${JSON.stringify(block)}`)
const text = `{\n  "farms": ${JSON.stringify(farms)},\n  "blocks": [\n${lines.join(',\n')}\n  ]\n}\n`
writeFileSync(join(import.meta.dirname, 'village.json'), text)
for (const [i, { name }] of farms.entries()) {
  const own = blocks.filter(block => block.farm === i)
  console.log(name, own.length, 'blocks', round(own.reduce((sum, block) => sum + block.area, 0)), 'ha')
}
// The text "), (" stands between the rings of one part as well as between parts, so the last count
// includes the blocks of several parts.
console.log(
  blocks.length,
  'blocks,',
  blocks.filter(({ outline }) => outline.startsWith('MULTI')).length,
  'of several parts,',
  blocks.filter(({ outline }) => outline.includes('), (')).length,
  'with holes or parts',
)
