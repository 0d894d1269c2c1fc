import { as, date, flag, method, record, text } from '../../platform/data.ts'
import { Refusals } from './refusals.ts'

/** Marks what came from a file, so that it can be taken back. */
export const SHAPEFILE_IMPORT = 'shapefile_import'

/**
 * Which columns of a table say what, by the program that wrote it; the first one that is there counts. Capitals make no
 * difference. Our own exports have "name" and "area", the latter in hectares or in square metres: land is measured anew.
 * The ministry's own files say "zkod_dpb" and "id_dpb".
 */
const parcelTemplates = {
  default: {
    name: ['name', 'nazev'],
    code: ['zkod', 'kod', 'zkod_dpb'],
    square: ['ctverec'],
    iddpb: ['iddpb', 'id_dpb'],
    use: ['kultura', 'kulturanaz'],
  },
  aurus: {
    name: ['nazev', 'name', 'hon'],
    code: ['kod_dpb', 'zkod'],
    square: ['ctverec'],
    iddpb: ['id_dpb', 'iddpb'],
    use: ['kultura', 'kulturanaz'],
  },
  isat: {
    name: ['parcela', 'nazev', 'name'],
    code: ['zkod', 'kod'],
    square: ['ctverec'],
    iddpb: ['iddpb'],
    use: ['kultura', 'kulturanaz'],
  },
} as const

export type ParcelTemplate = keyof typeof parcelTemplates
type Row = Readonly<Record<string, unknown>>

/** What a row of the table says of a field, by the columns of its program. */
export function saidIn(row: Row, template: ParcelTemplate, what: keyof (typeof parcelTemplates)['default']) {
  const values = new Map(Object.entries(row).map(([column, value]) => [column.trim().toLowerCase(), value]))
  const found = parcelTemplates[template][what].map(column => values.get(column))
  // codes of blocks stand in some tables as numbers
  const texts = found.map(value => (typeof value === 'number' ? String(value) : value))
  return texts.find((value): value is string => typeof value === 'string' && !!value.trim())?.trim()
}

/** What has no name is found by the code of its block. */
export const nameIn = (row: Row, template: ParcelTemplate): string | undefined =>
  saidIn(row, template, 'name') ?? saidIn(row, template, 'code')

/** "auto" reads from the file itself which it is. */
export const parcelEncodings = ['auto', 'windows-1252', 'windows-1250', 'iso-8859-2', 'utf-8'] as const

/** How far the import of a file has come; it stands with the file as `meta.import`. */
export interface ParcelImport {
  state: 'running' | 'done' | 'failed'
  done: number
  total: number
  created: number
  /** Of all that was created. */
  hectares: number
  /** Outlines that could not be taken, by their row. */
  faults: {
    row: number
    /** As the file calls the field. */
    name?: string
    reason: string
    /** Other fields have the land. Whoever wants it all the same may have it. */
    isTaken?: boolean
  }[]
  /** Fields without an outline, which may be the same land. */
  typed?: string
  /** Why nothing came at all. */
  failure?: string
}

/** Begins the import of an uploaded file; it goes on by itself, also when the page is closed. */
export const importParcelFiles = method('Orvana_Fs_ImportParcelFiles', {
  args: [
    record({
      fileId: text(),
      source: text().allowed(['fields', 'land_areas']),
      templateName: text().allowed(['default', 'aurus', 'isat']),
      encoding: text().allowed([...parcelEncodings]),
      /** From when the farm works the land. */
      since: date().optional(),
      /** Takes what was left out of an earlier import because other fields have its land. */
      anyway: flag().optional(),
    }),
  ],
  clean: true,
  may: 'fields.edit',
  refused: Refusals.edit,
  on: 'server',
  gives: as<void>(),
})
