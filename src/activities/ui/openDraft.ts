import { loadStores } from '../../platform/browser.ts'
import { $dialog } from '../../shell/offers.ts'
import type { WorkingCopy } from '../store/workingCopy.ts'

/** Opens a work that could not be stored as it was typed; ends when its form has been closed. */
export default async function openDraft(typed: WorkingCopy): Promise<void> {
  await loadStores(['activitiesStore'])
  await new Promise<void>(closed => $dialog.ActivityDraftDialog({ props: { typed }, on: { 'close-dialog': closed } }))
}
