import { writeDate } from '../../../core/data/dates.ts'
import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import type { LandArea } from '../../../fields/data/schemas/fields.ts'
import { as, collection, date, list, method, record, text, whole } from '../../../platform/data.ts'

/** What each user has put aside to report at the ministry's portal. */
export const ExportList = collection(
  'Orvana.EagriExportList',
  record({ ...SchemaDefs.base(), activity_id: text().max(100) }),
  { grows: true, indexes: ['user_id'] },
)

export interface PFFertilizer {
  /** Code in the register; a farm's own fertiliser has none. */
  id: string
  type: string
  name: string
  /** Per hectare. */
  dose: number
  unit: string
  /** Per cent of the weight. */
  n: number
  p: number
  k: number
  ca: number
  mg: number
  s: number
  category_n: string
  organic: 'A' | 'N'
}

export interface PFPlantProtection {
  id: string
  name: string
  /** Per hectare. */
  dose: number
  unit: string
  target_organism: string
  /** Under which the register has the organism; empty for one that it doesn't have for this product. */
  target_organism_id: string
  efficient: 'A' | 'N'
}

/** One work on one field. */
export interface PFApplication {
  activity_id: string
  date: Date
  /** Hectares that it covered. */
  size: number
  /** A letter of `ApplicationTypes`. */
  type: string
  fertilizers: PFFertilizer[]
  plant_protection: PFPlantProtection[]
  /** Why it stays here. */
  error?: string
  /** Works that count in this one now, by a merge or its undoing: with it at the portal, theirs are there once too often. */
  former?: string[]
}

/** As much of a field's record as the portal knows it by. */
export interface ExportedField {
  _id: string
  name?: string | undefined
  land_area?: Pick<LandArea, 'IDDPB' | 'CTVEREC' | 'ZKOD' | 'UZIVATEL'>
}

/** A parcel with its crop. */
export interface PFExportRow {
  field: ExportedField
  crop_name: string
  /** Something on it can't be reported. */
  error?: boolean
  applications: PFApplication[]
  /** Changes with anything that the row says. */
  version: string
}

export interface PFExportError {
  /** The one to be mended. */
  work?: string
  name: string
  field?: string
  error: string
  /** Nothing of the work stands among the rows, although it should be reported. */
  left?: true
  /** It is never reported from here, so there is nothing to mend. */
  aside?: true
}

/** An application that the portal has, although no work on that field stands behind it any more. */
export interface PFTakenBack {
  version: string
  /** "U Lomu, 10.03.2026" */
  name: string
}

/** From the first application that can be reported to the last one; null where there is none. */
export type PFSpan = { from: Date; to: Date } | null

/** The portal replaces whole years at once only for one of them. */
export const isOneYear = (span: PFSpan): boolean => !span || writeDate(span.from, 'yyyy') === writeDate(span.to, 'yyyy')

export interface PFExport {
  rows: PFExportRow[]
  errors: PFExportError[]
  span: PFSpan
  takenBack: PFTakenBack[]
  /**
   * Works, and applications on one field, that can't be told as they are written down now. What the portal has of them
   * stays there, whatever is replaced around it.
   */
  kept: string[]
}

/** What has not reached the portal, and why. */
export interface PFRefusal {
  /** The application's, see `reported`; the name of a work that led to none; the version of what is to be taken back. */
  id: string
  reason: string
  /** "U Lomu, 10.03.2026" */
  name?: string
}

export interface PFImportResult {
  /** Why nothing was sent. */
  error?: string
  CHYBNIK?: PFRefusal[]
  /** "0" nothing was taken, "1" everything, "2" a part. */
  STATUS?: '0' | '1' | '2'
}

const reporting = { may: 'evidences.view', on: 'server' } as const

export const ImporterApi = {
  AddToImportEPH: method('Orvana_Eagri_AddToImportEPH', {
    args: [record({ activities: list(text().max(100)).max(100_000) })],
    ...reporting,
  }),
  FindAllActivitiesToExport: method('Orvana_Eagri_FindAllActivitiesToExport', {
    args: [],
    ...reporting,
    gives: as<{ activity_id: string }[]>(),
  }),
  RemoveActivitiesFromExport: method('Orvana_Eagri_RemoveActivitiesFromExport', { args: [], ...reporting }),

  /** The list as the portal would get it. */
  PrepareEPH: method('Orvana_Eagri_PrepareEPH', { ...reporting, args: [], on: 'reader', gives: as<PFExport>() }),

  /**
   * Sends what the user has seen. The records themselves are read anew: of the rows, and of what is taken back after
   * them, only the versions count, so that nothing reaches the ministry that isn't written down here.
   */
  ImportEPH: method('Orvana_Eagri_ImportEPH', {
    args: [
      record({
        data: record({
          importType: whole().min(1).max(4),
          from: date().optional(),
          to: date().optional(),
          data: list(record({ version: text().max(100) })).max(10_000),
        }),
      }),
    ],
    clean: true,
    ...reporting,
    gives: as<PFImportResult>(),
  }),
}
