import * as cadastreLabels from './cadastreLabels.ts'
import * as dateRanges from './dateRanges.ts'
import * as fieldNames from './fieldNames.ts'
import * as landBlocks from './landBlocks.ts'
import * as tracks from './tracks/index.ts'
import * as workedArea from './workedArea.ts'

/** What the screens of fields, activities, reports and the cadastre share, under one name. */
export const FieldHelpers = {
  ...fieldNames,
  ...landBlocks,
  ...cadastreLabels,
  ...dateRanges,
  ...workedArea,
  ...tracks,
}
