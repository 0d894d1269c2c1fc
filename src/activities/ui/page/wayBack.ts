import { type Ref, watch } from 'vue'
import { goBack, goInstead, pathFor } from '../../../platform/browser.ts'
import { firstOpen } from '../../../shell/offers.ts'
import { leaveBy } from '../../../widgets/offers.ts'

interface HistoryStep {
  position: number
  /** Where somebody came from within the program. */
  back: string | null
  /** The first step of the page that this one belongs to. */
  entered?: Pick<HistoryStep, 'position' | 'back'>
}
const place = () => (history.state ?? { position: 0, back: null }) as HistoryStep

/**
 * Leads out of a page over all the steps that were made in it, of which `step` is the latest; to be called when the page
 * begins.
 */
export function wayBack(listRoute: string, step: Readonly<Ref<unknown>>) {
  /** The calendar shows the record as the list does. */
  const isList = (path: string | undefined) => [firstOpen(listRoute), 'calendar'].some(name => pathFor(name) === path)
  // a phone may end the page in the midst of its steps, and load it anew there
  const { position, back } = place().entered ?? place()
  watch(step, () => history.replaceState({ ...history.state, entered: { position, back } }, ''))
  const leave = () => leaveBy(place().position - position + 1)
  const toList = () => goInstead(pathFor(firstOpen(listRoute)))
  return {
    /** Whoever came from a field goes on there. */
    cancel: () => (back ? leave() : toList()),
    /** The list once more, and not a blank form behind it. */
    toList: () => (isList(back?.split('?')[0]) ? leave() : toList()),
    stepBack: (otherwise: () => unknown) => (place().back ? goBack() : otherwise()),
  }
}
