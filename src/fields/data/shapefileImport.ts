import { as, flag, method, record, text } from '../../platform/data.ts'
import { Refusals } from './refusals.ts'

/** Marks what came from a file, so that it can be taken back. */
export const SHAPEFILE_IMPORT = 'shapefile_import'

/**
 * Which columns of a table say what, by the program that wrote it; the first one that is there counts. Capitals make no
 * difference. Our own exports have "name" and "area", the latter in hectares or in square metres: land is measured anew.
 */
export const parcelTemplates = {
  default: { name: ['name', 'nazev'], code: ['zkod', 'kod'], square: ['ctverec'], iddpb: ['iddpb'] },
  aurus: { name: ['nazev', 'name', 'hon'], code: ['kod_dpb', 'zkod'], square: ['ctverec'], iddpb: ['id_dpb', 'iddpb'] },
  isat: { name: ['parcela', 'nazev', 'name'], code: ['zkod', 'kod'], square: ['ctverec'], iddpb: ['iddpb'] },
} as const

export const parcelEncodings = ['windows-1252', 'windows-1250', 'iso-8859-2', 'utf-8'] as const

/** How far the import of a file has come; it stands with the file as `meta.import`. */
export interface ParcelImport {
  state: 'running' | 'done' | 'failed'
  done: number
  total: number
  created: number
  /** Outlines that could not be taken, by their row. */
  faults: { row: number; reason: string }[]
  /** Why nothing came at all. */
  failure?: string
}

/** Begins the import of an uploaded file; it goes on by itself, also when the page is closed. */
export const importParcelFiles = method('Orvana_Fs_ImportParcelFiles', {
  args: [
    record({
      fileId: text(),
      source: text().allowed(['fields', 'land_areas']),
      convertSjtskToWgs84: flag(),
      templateName: text().allowed(['default', 'aurus', 'isat']),
      encoding: text().allowed([...parcelEncodings]),
    }),
  ],
  clean: true,
  may: 'fields.edit',
  refused: Refusals.edit,
  on: 'server',
  gives: as<void>(),
})
