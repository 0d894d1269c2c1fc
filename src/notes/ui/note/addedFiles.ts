import { onScopeDispose, shallowReactive } from 'vue'
import { failureText } from '../../../platform/browser.ts'
import type { Upload } from '../../../platform/data.ts'
import { feedback } from '../../../widgets/offers.ts'
import { NoteAttachments } from '../../data/notes.ts'

interface Added {
  /** On its way, with its end. */
  upload?: Upload
  stored?: Promise<void>
  /** Why it could not be stored. */
  failure?: string
}
export type AddedFiles = ReturnType<typeof useAddedFiles>

/** Photographs and papers that a note doesn't have yet. They set out at once; those of a new note as soon as it is stored. */
export function useAddedFiles(noteId: () => string | undefined) {
  const added = shallowReactive(new Map<File, Added>())
  let isClosed = false
  onScopeDispose(() => (isClosed = true))

  function start(file: File, context_id: string): void {
    const upload = NoteAttachments.insert({ file, meta: { context_id }, chunkSize: 'dynamic' })
    const stored = new Promise<void>((resolve, reject) =>
      upload.on('end', failure => {
        // whoever has taken it out knows, and what failed is told in its own line
        const isWanted = added.get(file)?.upload === upload
        if (isWanted) added.delete(file)
        if (!isWanted || !failure) return resolve()
        added.set(file, { failure: failureText(failure) })
        if (isClosed) feedback(`${file.name}: ${failureText(failure)}`, 8000)
        reject(failure)
      }),
    )
    stored.catch(() => {})
    added.set(file, { upload, stored })
  }

  /** Ends once the note has them all. What had failed is tried anew. */
  function send(id: string): Promise<unknown> {
    for (const [file, { upload }] of added) if (!upload) start(file, id)
    return Promise.all([...added.values()].flatMap(({ stored }) => stored ?? []))
  }
  function add(files: readonly File[]): void {
    for (const file of files) added.set(file, {})
    const id = noteId()
    if (id) send(id).catch(() => {})
  }
  function remove(file: File): void {
    const { upload } = added.get(file) ?? {}
    added.delete(file)
    upload?.abort()
  }

  return {
    all: added as ReadonlyMap<File, Readonly<Added>>,
    add,
    remove,
    send,
    /** Nobody sends these once the note is closed. */
    areLeft: () => [...added.values()].some(({ upload }) => !upload),
  }
}
