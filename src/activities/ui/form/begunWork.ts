import { act, type BegunForm, currentRoute, mendedSeed, stateOf } from '../../../platform/browser.ts'
import { copy } from '../../../platform/data.ts'
import { feedback } from '../../../widgets/offers.ts'
import type { Began } from '../../store/edits.ts'
import type { WorkingCopy } from '../../store/workingCopy.ts'

interface Typed {
  activity: WorkingCopy
  began: Began | undefined
}

/** The work that was being written when its page ended. One of another kind waits for its own form. */
export function begunWork(isChanged: () => boolean, touch: () => void): BegunForm<Typed> {
  const store = () => stateOf('activitiesStore')
  let kind: string | undefined
  /** The refused work that the form was opened with: others of its kind may wait to be mended too. */
  let mended: string | undefined
  return {
    name() {
      const { activity, activityForm, began } = store()
      if (activityForm.loading) {
        mended = mendedSeed()
        return (kind = undefined)
      }
      // once that is stored, what else is typed belongs to the record
      if (mended && mended === mendedSeed()) return (kind = mended)
      const { type } = currentRoute().query
      // whoever chooses another kind halfway writes the same work, which a page that is loaded anew begins with that kind
      if (typeof type === 'string') kind = `new ${type}`
      return activity._id ?? began?.stored._id ?? (kind ??= `new ${activity.activity_type ?? ''}`)
    },
    typed: () => (isChanged() ? { activity: copy(store().activity), began: copy(store().began) } : undefined),
    isSaving: () => store().saving,
    goOn(typed) {
      touch()
      void act('activitiesStore/goOn', typed)
      feedback('widgets.form.goesOn', 6000)
    },
  }
}
