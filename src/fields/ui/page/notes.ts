import { computed, onScopeDispose } from 'vue'
import { hasPage, subscribeByName } from '../../../platform/browser.ts'
import { collections, type Document } from '../../../platform/data.ts'
import { isRegistered } from './registered.ts'

export interface FieldNote extends Document {
  note_list_id?: string
}

/** The notes show once their area has brought its cards. */
export const hasNotes = (): boolean => hasPage('notes') && isRegistered('NoteCard')

/** What people have noted about a field or a group of fields. */
export function useNotes(place: () => { id: string; isGroup: boolean }) {
  for (const name of ['Orvana.Labels', 'Orvana.NoteLists', 'Orvana.Notes']) {
    const subscription = subscribeByName(name, [])
    onScopeDispose(() => subscription.stop())
  }
  return computed(() => {
    const { id, isGroup } = place()
    const about = isGroup ? { land_areas_group_id: id } : { land_area_id: id }
    return (collections
      .get('Orvana.Notes')
      ?.find({ ...about, archived: null })
      .fetch() ?? []) as FieldNote[]
  })
}
