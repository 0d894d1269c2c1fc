import { cadastralAreas } from '../../../../cadastre/data/tables/cadastralAreas.ts'
import type { VillageBlock } from '../village.ts'
import { chances, distance, type GridPoint, type Ring, squareMetres } from './shapes.ts'

// Land for trials of speed: a farm that has bought its neighbours up, east of the village. Blocks lie in rows and share
// their edges, and each has as many corners as a real one.
const [columns, rows] = [24, 24]
const [width, height] = [330, 300]
const southWest: GridPoint = [-666_000, -1_133_000]
const stepsOfEdge = 8

const names = ['Dlouhý lán', 'Horní díl', 'Dolní díl', 'Za cestou', 'U lesa', 'Na rovině', 'Pod kopcem', 'K potoku']

/** Seeded by the place itself, so that both neighbours draw the same edge. */
function corner(column: number, row: number): GridPoint {
  const chance = chances(column * 1000 + row)
  const away = (size: number) => (chance() - 0.5) * size * 0.25
  return [southWest[0] + column * width + away(width), southWest[1] + row * height + away(height)]
}

/** From one corner up to the next, without the latter. */
function edge(from: GridPoint, to: GridPoint): GridPoint[] {
  const chance = chances(Math.round(from[0] * 7 + from[1]))
  return Array.from({ length: stepsOfEdge }, (_, i) => {
    const [along, aside] = [i / stepsOfEdge, i && (chance() - 0.5) * 8]
    return [from[0] + (to[0] - from[0]) * along + aside, from[1] + (to[1] - from[1]) * along + aside]
  })
}

function outlineAt(column: number, row: number): Ring {
  const [a, b, c, d] = [
    corner(column, row),
    corner(column + 1, row),
    corner(column + 1, row + 1),
    corner(column, row + 1),
  ]
  const back = (from: GridPoint, to: GridPoint) => [from, ...edge(to, from).slice(1).reverse()]
  return [...edge(a, b), ...edge(b, c), ...back(c, d), ...back(d, a)]
}

const wkt = (ring: Ring) =>
  `POLYGON ((${[...ring, ring[0]!].map(([x, y]) => `${x.toFixed(2)} ${y.toFixed(2)}`).join(', ')}))`

export function largeFarm(): VillageBlock[] {
  return Array.from({ length: columns * rows }, (_, i): VillageBlock => {
    const [column, row] = [i % columns, Math.floor(i / columns)]
    const ring = outlineAt(column, row)
    const [east, north] = ring[0]!
    const area = Math.round(squareMetres([ring]) / 100) / 100
    const district = cadastralAreas[Math.floor(row / 5) * 3 + Math.floor(column / 8)]!
    const chance = chances(i)
    return {
      id: String(8_200_001 + i),
      code: String(2001 + i),
      square: `${Math.floor(-east / 10_000) * 10}-${Math.floor(-north / 10_000) * 10}`,
      farm: 0,
      name: `${names[i % names.length]} ${Math.floor(i / names.length) + 1}`,
      grass: chance() < 0.15,
      area,
      districts: [[district.c_katuz, district.n_katuz, area]],
      perimeter: Math.round(ring.reduce((sum, place, k) => sum + distance(place, ring.at(k - 1)!), 0)),
      water: Math.round(chance() * 900),
      height: Math.round(480 + chance() * 120),
      slope: Math.round(10 + chance() * 60) / 10,
      soil: ['72911', '75011', '72914', '76811', '73716'][i % 5]!,
      step: i % 6,
      outline: wkt(ring),
    }
  })
}
