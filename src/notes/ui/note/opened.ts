import { type ShallowRef, shallowRef, watch } from 'vue'
import { feedback } from '../../../widgets/offers.ts'
import { type Note, Notes } from '../../data/notes.ts'

/**
 * The note that lies open. One that a colleague deletes stays for as long as somebody writes in it; if there was none to
 * begin with, the page says so and is told that it is `missing`.
 */
export function useOpened(
  id: () => string | undefined,
  isReady: () => boolean,
  missing: () => void,
): Readonly<ShallowRef<Note | undefined>> {
  const opened = shallowRef<Note>()
  watch(
    [id, () => Notes.findOne(id()), isReady],
    ([asked, found, ready]) => {
      if (found || opened.value?._id !== asked) opened.value = found
      if (!asked || opened.value || !ready) return
      feedback('notes.gone', 5000)
      missing()
    },
    { immediate: true, flush: 'post' },
  )
  return opened
}
