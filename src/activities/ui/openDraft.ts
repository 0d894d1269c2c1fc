import { currentRoute, go, loadStores, mendedSeed, settleChange } from '../../platform/browser.ts'
import { $dialog } from '../../shell/offers.ts'
import type { WorkingCopy } from '../store/workingCopy.ts'

const FORMS = ['activities.new', 'activities.edit', 'animals.new', 'animals.edit']
const isWriting = () => FORMS.includes(String(currentRoute().name))

/**
 * Opens a work that could not be stored as it was typed; ends when its form has been closed. Nothing is kept of what is left to
 * a colleague.
 */
export default async function openDraft(typed: WorkingCopy): Promise<void> {
  const refused = mendedSeed()
  // the form that is open asks whether what stands in it may go
  if (isWriting()) await go('activities')
  if (isWriting()) return
  await loadStores(['activitiesStore'])
  const { unlessWithOthers } = await import('../store/missingWork.ts')
  const draft = await unlessWithOthers(typed)
  if (!draft) return void (refused && settleChange(refused))
  const props = { typed: draft }
  await new Promise<void>(closed => $dialog.ActivityDraftDialog({ props, on: { 'close-dialog': closed } }))
}
