import { watch } from 'vue'
import { endOfDay } from '../../core/data/dates.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import { useSubscription } from '../../platform/browser.ts'
import { LandChanges } from '../data/landVersion.ts'
import type { FarmFields } from './farmFields.ts'
import { newlyChanged } from './newlyChanged.ts'
import type { FieldOnMap, MapScreen } from './screen.ts'

/** Changed fields that are asked for and drawn together. */
const MOST_FIELDS_AT_ONCE = 50

/** Draws anew the fields that somebody has changed since they were drawn. The rest of the farm stays on the map as it is. */
export function followChangedFields({ fam, state }: MapScreen, farm: FarmFields): void {
  const changed = new Set<string>()
  let isDrawing = false
  const newsIn = newlyChanged()
  useSubscription(LandChanges.PUB.MINE)
  watch(() => newsIn(LandChanges.find().fetch()), note, { immediate: true })
  // who draws an outline is told of a colleague's when he saves his own
  watch(
    () => [state.editedFieldId, state.fieldsFetchFinished],
    () => void drawChanged(),
  )

  async function note(news: readonly string[] | 'all'): Promise<void> {
    if (news === 'all') {
      const now = await FieldsApi.getListWithBoundaries.call(endOfDay(state.fieldsValidIn)).catch(() => [])
      for (const id of [...farm.fields.keys(), ...now]) changed.add(id)
    } else for (const id of news) changed.add(id)
    await drawChanged()
  }

  async function drawChanged(): Promise<void> {
    if (isDrawing || !state.fieldsFetchFinished) return
    isDrawing = true
    try {
      for (;;) {
        const ids = [...changed].filter(id => id !== state.editedFieldId).slice(0, MOST_FIELDS_AT_ONCE)
        if (!ids.length) break
        ids.forEach(id => changed.delete(id))
        const [loads, day] = [farm.loads(), endOfDay(state.fieldsValidIn)]
        const found = (await FieldsApi.getByIds.call(ids, day)) as FieldOnMap[]
        // a load that has begun since brings them all
        if (loads !== farm.loads()) break
        for (const id of ids) {
          const field = found.find(({ _id, archived }) => _id === id && !archived)
          if (id === state.editedFieldId) changed.add(id)
          else if (field) farm.drawAnew(field)
          else if (farm.fields.has(id)) farm.leaveOut(id)
        }
        farm.countDrawn()
        fam.updateSnapablePoints()
      }
    } catch (failure) {
      // they come with the next change, or when the map is opened again
      console.warn(failure)
    } finally {
      isDrawing = false
    }
  }
}
