import type { SizeChange, SizeMeaning } from '../../fields/data/sizeChange.ts'
import { $dialog } from '../../shell/offers.ts'

/** What the new hectares of a field mean; undefined where somebody wants to go on drawing first. */
export const askAboutSize = (change: SizeChange): Promise<SizeMeaning | undefined> =>
  new Promise(answer => $dialog.FieldSizeDialog({ props: { changes: [change], answer } }))
