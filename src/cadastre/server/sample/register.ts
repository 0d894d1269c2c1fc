/*
 * Builds a made-up cadastre in memory: outlines of land are divided into pieces, and each piece
 * becomes a parcel on a property sheet with its owners. sampleRegister gathers the pieces by area
 * code; entered then numbers them and hands out sheets, asking rightsOn for the rights when a
 * sheet is first met. Seeds come from area codes and the positions of outlines, so the order of
 * outlines, pieces and draws decides the result.
 */
import { hectares } from '../../../core/data/geometry/index.ts'
import { LandTypes } from '../../../eagri/data/codeLists/index.ts'
import { addUnder } from '../../../platform/data.ts'
import { settings } from '../../../platform/server.ts'
import type { Plat } from '../../data/plats.ts'
import { type CadastralArea, cadastralArea, cadastralAreas } from '../../data/tables/cadastralAreas.ts'
import { chances, divided, onMap, type Piece, type Use } from './land.ts'
import { ownersOf, publicSheets, type Right } from './owners.ts'

export interface SampleParcel {
  plat: Plat
  use: Use
  stem: string
  part?: string
  sheet: SampleSheet
}
export interface SampleSheet {
  /** In the whole cadastre; its number repeats in every area. */
  id: string
  number: string
  area: CadastralArea
  rights: Right[]
  parcels: SampleParcel[]
}
export interface SampleRegister {
  parcels: readonly SampleParcel[]
  sheets: readonly SampleSheet[]
}

type Corner = readonly [number, number]

/** Where the village's land and that of the large farm lie, as the land registry's sample has them. */
const green = [-668_400, -1_129_500] as const
/** Border between the two areas of the village, from west to east. */
const border: Corner[] = [
  [-2150, -740],
  [-800, -700],
  [600, -820],
  [2150, -740],
]
const [top, bottom] = [1800, -1750]
/**
 * Each stretch of the border gives two outlines, one above it and one below. Both use its corners,
 * so the areas meet without a gap: the first stretch runs from [-2150, -740] to [-800, -700] in
 * either.
 */
const village = border.slice(1).flatMap(([east, right], i): [string, Corner[]][] => {
  const [west, left] = border[i]!
  return [
    [
      '643205',
      [
        [west, left],
        [east, right],
        [east, top],
        [west, top],
      ],
    ],
    [
      '643211',
      [
        [west, bottom],
        [east, bottom],
        [east, right],
        [west, left],
      ],
    ],
  ]
})
/** 24 by 24 blocks, in each area eight by five. */
const largeFarm = () =>
  cadastralAreas.map(({ c_katuz }, i): [string, Corner[]] => {
    // Three areas make a row, from west to east: the fifth, with i = 4, begins at 5000 and -2050.
    const [west, south] = [2350 + (i % 3) * 2650, -3550 + Math.floor(i / 3) * 1500]
    const [east, north] = [west + 2650, south + 1500]
    return [
      c_katuz,
      [
        [west, south],
        [east, south],
        [east, north],
        [west, north],
      ],
    ]
  })

const landTypes: Record<Use, string> = {
  field: '2',
  garden: '5',
  meadow: '7',
  forest: '10',
  water: '11',
  building: '13',
  way: '14',
}
const PARCELS_ON_SHEET = 6

/** Sheets that municipalities and the state have everywhere under the same numbers. */
const MUNICIPALITY = 10_001
const LAND_OFFICE = 10_002
const FORESTS = 60_000

function rightsOn(number: number, area: CadastralArea): Right[] {
  if (number === MUNICIPALITY) return publicSheets.municipality(area.n_katuz)
  if (number === LAND_OFFICE) return publicSheets.landOffice()
  if (number === FORESTS) return publicSheets.forests()
  return ownersOf(number + Number(area.c_katuz))
}

/** Numbers an area's parcels and says on which sheet each of them stands. */
function entered(area: CadastralArea, pieces: readonly Piece[], draw: ReturnType<typeof onMap>): SampleParcel[] {
  const chance = chances(Number(area.c_katuz))
  const sheets = new Map<number, SampleSheet>()
  const sheet = (number: number) => {
    const id = area.c_katuz + String(number).padStart(5, '0')
    const found = sheets.get(number) ?? {
      id,
      number: String(number),
      area,
      rights: rightsOn(number, area),
      parcels: [],
    }
    sheets.set(number, found)
    return found
  }
  // One draw in fifty or so gives the land office's sheet. Otherwise 600 pieces share the numbers
  // 1 to 100; up to 60 000 pieces these stay below the fixed numbers.
  const anySheet = () => (chance() < 0.02 ? LAND_OFFICE : 1 + Math.floor((chance() * pieces.length) / PARCELS_ON_SHEET))

  let [buildings, stems, parts, lot, isDivided, plot] = [0, 0, 0, 0, false, 0]
  return pieces.map((piece, i) => {
    const { use } = piece
    // Pieces of a lot have to follow one another, as a change of lot starts the parts anew. plot
    // is the sheet that the lot's buildings and gardens share.
    if (piece.lot !== lot) {
      ;[lot, parts, isDivided, plot] = [piece.lot, 0, chance() < 0.35, anySheet()]
    }
    const isBuilding = use === 'building'
    // Buildings count in a series of their own. After eleven stems and no building, a divided
    // lot's building, field and garden become st. 1, 12/1 and 12/2; undivided, the last two would
    // be 12 and 13.
    if (isBuilding) buildings++
    else if (!isDivided || !parts) stems++
    if (isDivided && !isBuilding) parts++
    const stem = String(isBuilding ? buildings : stems)
    const part = parts && !isBuilding ? { part: String(parts) } : {}
    const number =
      use === 'way' || use === 'water'
        ? MUNICIPALITY
        : use === 'forest'
          ? FORESTS
          : isBuilding || use === 'garden'
            ? plot
            : anySheet()

    const polygon = draw(piece.land)
    const id = area.c_katuz + String(i + 1).padStart(4, '0')
    const type = LandTypes.getLandTypeById(landTypes[use])!
    const plat: Plat = {
      _id: id.padStart(24, '0'),
      cuzk_id_2: id,
      plat_code: `${isBuilding ? 'st. ' : ''}${stem}${part.part ? `/${part.part}` : ''}`,
      land_type: type.id,
      land_type_name: type.text,
      cadastral_area_code: area.c_katuz,
      cadastral_area_name: area.n_katuz,
      area: Math.round(hectares(polygon) * 10_000),
      polygon,
    }
    const parcel: SampleParcel = { plat, use, stem, ...part, sheet: sheet(number) }
    parcel.sheet.parcels.push(parcel)
    return parcel
  })
}

let known: SampleRegister | undefined

/** The sample village's cadastre: what is invented here is the same at every run, so nothing of it is kept. */
export function sampleRegister(): SampleRegister {
  // The sample's size is read only when the register is first built; a later change has no effect.
  if (known) return known
  const isLarge = settings.sampleSize === 'large'
  const draw = onMap(green)
  const pieces = new Map<string, Piece[]>()
  ;[...village, ...(isLarge ? largeFarm() : [])].forEach(([code, land], i) => {
    // Lots of each outline are moved by another 10 000, as entered gets all outlines of an area
    // together: lot 3 of the first and of the third become 3 and 20 003.
    for (const piece of divided(land, 1848 + i * 100, isLarge ? 22 : 38))
      addUnder(pieces, code, { ...piece, lot: piece.lot + i * 10_000 })
  })
  const parcels = [...pieces].flatMap(([code, found]) => entered(cadastralArea(code)!, found, draw))
  // Sheets are told apart as objects and come in order of first use, so none is without parcels.
  return (known = { parcels, sheets: [...new Set(parcels.map(({ sheet }) => sheet))] })
}
