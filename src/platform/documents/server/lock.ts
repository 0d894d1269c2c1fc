import { DatabaseSync } from 'node:sqlite'

/**
 * Two servers on one store would each go on from what the other has changed long ago. The system lets go of this lock
 * when its process ends, in whatever way. One that is just ending gets a moment for it.
 */
export function lockFor(file: string): () => void {
  const lock = new DatabaseSync(`${file}-lock`, { timeout: 1000 })
  try {
    lock.exec('BEGIN EXCLUSIVE')
  } catch {
    lock.close()
    throw Object.assign(new Error(`${file} is in use by another server`), { code: 'DATA_IN_USE' })
  }
  return () => lock.close()
}
