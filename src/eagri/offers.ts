/**
 * What other areas may use.
 *
 * REPORTING at the ministry's portal. A record book offers its works, whichever of them are listed already:
 *
 *     <ExportToPFButton :activities="() => rows.flatMap(row => row.activities.map(each => each.activity_id))" />
 *
 * and `<ImportPF :show-dialog="open" :on-close="() => (open = false)" />` shows the list and sends it.
 */
import { whenNeeded } from '../platform/browser.ts'
import { exporting } from './ui/export/registered.ts'

export const ExportToPFButton = whenNeeded(exporting.ExportToPFButton)
export const ImportPF = whenNeeded(exporting.ImportPF, 'onClose')
