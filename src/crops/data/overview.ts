import { round } from '../../core/data/numbers.ts'
import type { CropCoverage } from '../../fields/data/fieldCrops.ts'
import { csvCell, csvNumber } from '../../widgets/data/sheets.ts'

/** What the registry says of a field's land, as far as the overview tells it. */
interface BlockData {
  ZKOD?: string
  CTVEREC?: string
  district?: { KUKOD?: string; KUNAZEV?: string; municipality?: { zip?: string } }
}
type CropField = CropCoverage['land_areas'][number]
const landOf = ({ land_area }: CropField): BlockData => land_area
export const blockOf = (field: CropField): string =>
  [landOf(field).ZKOD, landOf(field).CTVEREC].filter(Boolean).join(' ')

/** How much of a crop grows in a cadastral area. */
export interface CropInArea {
  cropId: string
  cropName: string
  cropGroupName: string
  /** Hectares. */
  area: number
  cadastralAreaName: string
  zip: string
}

/** Codes that are whole numbers come first, from the lowest; the others stay as they came. */
function byCode<T>(entries: ReadonlyMap<string, T>): T[] {
  const place = (code: string) => (/^(0|[1-9]\d*)$/.test(code) ? Number(code) : Infinity)
  const inOrder = [...entries].sort(([one], [other]) => (place(one) === place(other) ? 0 : place(one) - place(other)))
  return inOrder.map(([, entry]) => entry)
}

export function cropsInAreas(crops: readonly CropCoverage[]): CropInArea[] {
  const byCrop = new Map<string, Map<string, CropInArea>>()
  for (const { crop_id: cropId, crop_name: cropName = '', crop_group_name: cropGroupName = '', land_areas } of crops)
    for (const field of land_areas) {
      const { KUKOD: code = '', KUNAZEV: cadastralAreaName = '', municipality } = landOf(field).district ?? {}
      const areas = byCrop.get(cropId) ?? new Map<string, CropInArea>()
      byCrop.set(cropId, areas)
      const row = areas.get(code) ?? {
        cropId,
        cropName,
        cropGroupName,
        area: 0,
        cadastralAreaName,
        zip: municipality?.zip ?? '',
      }
      areas.set(code, { ...row, area: row.area + field.size })
    }
  return byCode(byCrop).flatMap(byCode)
}

const quoted = (text = '') => csvCell(text)
const hectares = (area: number) => csvNumber(round(area, 5))
/** Each cell ends with a semicolon and each line with its end, the last ones too. */
const lines = (rows: readonly (readonly string[])[]) => rows.map(row => `${row.join(';')};\n`).join('')

/** Which crops go out, and which fields of a crop: each has a tick of its own. */
export interface Chosen {
  crop: (crop: CropCoverage) => boolean
  field: (crop: CropCoverage, field: CropField) => boolean
}
const everything: Chosen = { crop: () => true, field: () => true }

export function cropsWithFieldsCsv(crops: readonly CropCoverage[], chosen = everything): string {
  const rows = crops.flatMap(crop => {
    const name = quoted(crop.crop_name)
    const fields = crop.land_areas.filter(field => chosen.field(crop, field))
    return [
      ...(chosen.crop(crop) ? [[quoted(), name, hectares(crop.land_area_ha)]] : []),
      ...fields.map(field => {
        const block = blockOf(field)
        return [quoted(`${field.name ?? ''}${block && ` (${block})`}`), name, hectares(field.size)]
      }),
    ]
  })
  return lines([['"Parcela"', '"Plodina"', '"Výměra"'], ...rows])
}

export const cropsCsv = (crops: readonly CropCoverage[], chosen = everything): string =>
  lines([
    ['"Plodina"', '"Výměra"'],
    ...crops.filter(chosen.crop).map(crop => [quoted(crop.crop_name), hectares(crop.land_area_ha)]),
  ])

/** In the order of a column, by character codes; equal rows stay as they were. The last line has no end. */
export function cropsInAreasCsv(rows: readonly CropInArea[], sortBy: keyof CropInArea, isDescending: boolean): string {
  const turn = isDescending ? -1 : 1
  const inOrder = [...rows].sort(({ [sortBy]: one }, { [sortBy]: other }) =>
    one === other ? 0 : one < other ? -turn : turn,
  )
  const heads = ['Plodina', 'Skupina plodin', 'Plocha [ha]', 'Obec', 'PSČ'].map(quoted).join(';')
  const cells = ({ cropName, cropGroupName, area, cadastralAreaName, zip }: CropInArea) =>
    [quoted(cropName), quoted(cropGroupName), csvNumber(area), quoted(cadastralAreaName), quoted(zip)].join(';')
  return `${heads}\n${inOrder.map(cells).join('\n')}`
}
