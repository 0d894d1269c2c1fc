/** What has become of the rows of a file. */
export interface Imported {
  added: number
  changed: number
  /** They say what they said at the last import. */
  same: number
  /** The farm has taken them off the list, and the file says nothing new of them. */
  removed: number
  /** What was read of a file that names no columns: its first row may be a heading all the same. */
  first?: string
  refused: { line: number; reason: string }[]
}

/** The address that takes a file of values; with it comes the login token. */
export const IMPORT = '/custom-attributes/enumerations/import'

/** The files in which the accounting program exports its lists. */
export const exportFiles = {
  ekosoftInternalDivision: 'or_vnitr.csv',
  ekosoftInternalValuationOfMachinesAndServices: 'or_ocen.csv',
  ekosoftWagesTypes: 'or_dm.csv',
  ekosoftWorks: 'or_prace.csv',
  ekosoftProfessions: 'or_prof.csv',
  ekosoftWorkers: 'or_prac.csv',
} as const
