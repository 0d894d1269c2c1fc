import { collections, ownedWhere } from '../../platform/data.ts'

/** A crop's code in the land registry; some records hold it as a number. */
type CropId = string | number | null | undefined

/** The farm's own choice of a colour for a crop, "#1e88e5". */
interface CropColour {
  crop_id: string
  color: string
}

const GRAIN_IDS = ['423', '433', '434', '449']
const POTATOES_IDS = ['1', '420', '421', '430']
const CLOVER_IDS = ['431', '452', '467', '468', '469', '72', '73', '74', '75', '76', '93', '94']
const GRASS_IDS = ['424', '425', '426', '443']
const GREEN_FERTILIZER_IDS = ['70', '71']
const VEGETABLE_IDS = ['69', '417', '367', '366', '363', '364', '419', '432']
const EMPTY_FIELD_IDS = ['450', '451', '463']

/** Classes for lists. */
const COLOR_GROUPS = {
  COLZA: 'yellow accent-2',
  BEETROOT: 'red lighten-2',
  GRAIN: 'yellow-grain-', // and the tone
  POTATOES: 'brown lighten-2',
  CLOVER: 'purple lighten-2',
  GRASS: 'green',
  EMPTY: 'grey',
  VEGETABLES: 'vegetable-green',
  GREEN_FERTILIER: 'green lighten-2', // spelt so since its first day
  OTHER: 'grey lighten-3',
} as const

type CropGroup = keyof typeof COLOR_GROUPS

/** Hexadecimal digits for maps. */
const FIELD_COLOR_GROUPS = {
  COLZA: 'ffff00',
  COLZA_STROKE: '858500',
  BEETROOT: 'f44336',
  GRAIN: 'fdd835',
  POTATOES: '4e342e',
  CLOVER: '9c27b0',
  GRASS: '38a700',
  GRASS_STROKE: '008500',
  EMPTY: '222222',
  EMPTY_STROKE: 'DDDDDD',
  VEGETABLES: 'AAD922',
  GREEN_FERTILIER: '9ccc65',
  GREEN_FERTILIER_STROKE: '9ccc65',
  OTHER: 'f44336',
} as const

/** Groups without one get a darker shade of their fill. */
const strokes: Partial<Record<CropGroup, string>> = {
  COLZA: FIELD_COLOR_GROUPS.COLZA_STROKE,
  GRAIN: FIELD_COLOR_GROUPS.GRAIN,
  GRASS: FIELD_COLOR_GROUPS.GRASS_STROKE,
  EMPTY: FIELD_COLOR_GROUPS.EMPTY_STROKE,
  VEGETABLES: FIELD_COLOR_GROUPS.VEGETABLES,
  GREEN_FERTILIER: FIELD_COLOR_GROUPS.GREEN_FERTILIER_STROKE,
}

/** By tone, so that neighbouring fields of different cereals can be told apart. */
const GRAIN_YELLOWS = ['ffd600', 'ffea00', 'ffff00', 'fbc02d', 'fdd835', 'ffeb3b', 'ffee58'] as const

const between = (id: CropId, first: number, last: number) => Number(id) >= first && Number(id) <= last
const among = (id: CropId, ids: readonly string[]) => ids.includes(id as string)

const isColza = (id: CropId) => between(id, 249, 264)
const isBeetroot = (id: CropId) => between(id, 2, 5)
const isGrain = (id: CropId) => between(id, 100, 114) || between(id, 96, 99) || among(id, GRAIN_IDS)
const isPotatoes = (id: CropId) => among(id, POTATOES_IDS)
const isClover = (id: CropId) => among(id, CLOVER_IDS)
const isGrass = (id: CropId) => between(id, 315, 351) || between(id, 453, 461) || among(id, GRASS_IDS)
const isEmpty = (id: CropId) => among(id, EMPTY_FIELD_IDS)
const isVegetables = (id: CropId) => among(id, VEGETABLE_IDS)
const isGreenFertilizer = (id: CropId) => among(id, GREEN_FERTILIZER_IDS)

const tests: readonly [CropGroup, (id: CropId) => boolean][] = [
  ['COLZA', isColza],
  ['BEETROOT', isBeetroot],
  ['GRAIN', isGrain],
  ['POTATOES', isPotatoes],
  ['CLOVER', isClover],
  ['GRASS', isGrass],
  ['EMPTY', isEmpty],
  ['VEGETABLES', isVegetables],
  ['GREEN_FERTILIER', isGreenFertilizer],
]
const groupOf = (id: CropId): CropGroup => tests.find(([, passes]) => passes(id))?.[0] ?? 'OTHER'

const tones: readonly [tone: 0 | 1 | 3 | 4 | 5, ids: readonly number[]][] = [
  [0, [96, 97, 98]],
  [1, [100, 101]],
  [3, [104, 105, 106, 107, 108, 114]],
  [4, [111, 112, 449]],
  [5, [99, 472, 433, 444]],
]

function getTone(id: CropId) {
  const code = Number.parseInt(String(id), 10)
  return tones.find(([, ids]) => ids.includes(code))?.[0] ?? 6
}

/** The colour that the farm chose itself, without its "#". */
function ownColour(id: CropId): string | undefined {
  if (id === null || id === undefined) return undefined
  const chosen = collections.get('Orvana.CropsColors')?.findOne(ownedWhere({ crop_id: String(id) }))
  return (chosen as CropColour | undefined)?.color.slice(1)
}

/** Each channel divided by the factor: above 1 it darkens. */
function getShadyColor(hex: string, factor: number): string {
  return [0, 2, 4]
    .map(at => Math.min(255, Math.round(Number.parseInt(hex.slice(at, at + 2), 16) / factor)))
    .map(channel => channel.toString(16).padStart(2, '0'))
    .join('')
}

/** Classes for a list; the page's styles hold one for each colour that the farm chose. */
function getById(id: CropId): string {
  const own = ownColour(id)
  if (own) return `field-color--${own}`
  const group = groupOf(id)
  return group === 'GRAIN' ? COLOR_GROUPS.GRAIN + getTone(id) : COLOR_GROUPS[group]
}

/** Six hexadecimal digits each, without "#", for maps and map pictures. */
function getFieldColorByCropId(id: CropId): { fillColor: string; strokeColor: string } {
  const own = ownColour(id)
  if (own) return { fillColor: own, strokeColor: getShadyColor(own, 1.4) }
  const group = groupOf(id)
  const fillColor = group === 'GRAIN' ? GRAIN_YELLOWS[getTone(id)] : FIELD_COLOR_GROUPS[group]
  return { fillColor, strokeColor: strokes[group] ?? getShadyColor(fillColor, 1.4) }
}

/** In what colour a field with this crop is drawn. */
export const CropColors = {
  GRAIN_IDS,
  POTATOES_IDS,
  CLOVER_IDS,
  GRASS_IDS,
  GREEN_FERTILIZER_IDS,
  VEGETABLE_IDS,
  EMPTY_FIELD_IDS,
  COLOR_GROUPS,
  FIELD_COLOR_GROUPS,
  GRAIN_YELLOWS,
  isColza,
  isBeetroot,
  isGrain,
  isPotatoes,
  isClover,
  isGrass,
  isEmpty,
  isVegetables,
  isGreenFertilizer,
  getTone,
  getById,
  getFieldColorByCropId,
  getShadyColor,
}
