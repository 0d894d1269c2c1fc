import { computed, onScopeDispose } from 'vue'
import { Notes } from '../../../notes/data/notes.ts'
import { hasPage, subscribeByName } from '../../../platform/browser.ts'
import type { FieldOrGroup } from './fieldPage.ts'
import { isRegistered } from './isRegistered.ts'

/** The notes show once their area has brought its cards. */
export const hasNotes = (): boolean => hasPage('notes') && isRegistered('NoteCard')

/** What people have noted about a group of fields, or about a field and the land that it was made of. */
export function useNotes(place: () => FieldOrGroup, land: () => readonly string[]) {
  for (const name of ['Orvana.Labels', 'Orvana.NoteLists', 'Orvana.Notes']) {
    const subscription = subscribeByName(name, [])
    onScopeDispose(() => subscription.stop())
  }
  return computed(() => {
    const { id, isGroup } = place()
    const about = isGroup ? { land_areas_group_id: id } : { land_area_id: { $in: [...land()] } }
    return Notes.find({ ...about, archived: null }, { sort: { created: 1 } }).fetch()
  })
}
