/*
 * Sends a file to the server in pieces and tells listeners how it goes. `begin` gives the id under
 * which the pieces are sent, each answer says from which byte the next one starts, and `finish`
 * gives the stored file. The id, the bytes sent and the state outlive a pause, so a resumed upload
 * goes on from there. `openUploads` has to run before the first file is inserted, as the sender
 * set until then throws.
 */
import { shallowRef } from 'vue'
import { loginToken } from '../../accounts/browser/session.ts'
import { connected } from '../../link/browser/link.ts'
import { Failure } from '../../methods/failure.ts'
import { FilesApi, LARGEST_FILE, type Sending, setSender, type Upload } from '../files.ts'
import { setOut } from './underWay.ts'

type Told = { [event: string]: ((...told: never[]) => void)[] }

/** Large enough to be quick, small enough that a weak signal gets one through. */
const pieceSize = (size: number) => Math.min(4 * 2 ** 20, Math.max(256 * 2 ** 10, Math.ceil(size / 50)))

/** Tries a piece again after a while, and on without a signal: in the field it comes and goes. */
const PAUSES = [500, 2000, 5000, 10_000, 20_000]

function upload(collection: string, { file, meta = {}, chunkSize }: Sending): Upload {
  const data = file as File
  const told: Told = {}
  const progress = shallowRef(0)
  const tell = (event: string, ...values: unknown[]) =>
    told[event]?.forEach(listener => (listener as (...values: unknown[]) => void)(...values))
  let state: 'waiting' | 'running' | 'paused' | 'ended' = 'waiting'
  let id: string | undefined
  let sent = 0

  async function piece(size: number): Promise<number> {
    for (let attempt = 0; ; attempt++) {
      try {
        const answer = await fetch(`/upload/${id}?at=${sent}`, {
          method: 'PUT',
          headers: { authorization: `Bearer ${loginToken()}`, 'content-type': 'application/octet-stream' },
          body: data.slice(sent, sent + size),
          // a line that has gone silent is tried anew; the weakest signal carries some kilobytes a second
          signal: AbortSignal.timeout(Math.max(60_000, size / 4)),
        })
        const said = (await answer.json()) as { received: number; error?: number; reason?: string }
        if (answer.ok) return said.received
        throw new Failure(said.error ?? answer.status, said.reason)
      } catch (failure) {
        // After the first five failures it waits 0.5, 2, 5, 10 and 20 seconds; a sixth ends the
        // upload if there is a connection, otherwise it goes on trying every 20 seconds.
        const pause = PAUSES[attempt] ?? (connected() ? undefined : PAUSES.at(-1))
        // A refusal by the server, thrown just above, lands here too and isn't repeated; a lost
        // line or an answer that isn't JSON is.
        if (failure instanceof Failure || state === 'ended') throw failure
        // the browser's own words say nothing to a farmer
        if (pause === undefined) throw new Failure(0, 'common.uploadLost')
        await new Promise(resolve => setTimeout(resolve, pause))
      }
    }
  }

  async function run(): Promise<void> {
    try {
      if (data.size > LARGEST_FILE) throw new Failure(413, 'common.fileTooLarge')
      id ??= await FilesApi.begin.call({ collection, name: data.name, type: data.type, size: data.size, meta })
      // A file of 100 MB goes in pieces of 2 MB, one of 5 MB in pieces of 256 KB, the least.
      const size = typeof chunkSize === 'number' ? chunkSize : pieceSize(data.size)
      while (sent < data.size) {
        // A pause takes hold here, once the piece under way is through; an empty file skips the
        // loop.
        if (state !== 'running') return
        sent = await piece(size)
        progress.value = Math.round((100 * sent) / data.size)
        tell('progress', progress.value)
      }
      const stored = await FilesApi.finish.call(id)
      state = 'ended'
      progress.value = 100
      tell('uploaded', stored)
      tell('end', undefined, stored)
    } catch (failure) {
      end(failure as Error)
    }
  }

  function end(failure: Error): void {
    // An abort and a failure of the running piece may both come here; only the first is told.
    if (state === 'ended') return
    state = 'ended'
    if (id) void FilesApi.abandon.call(id).catch(() => {})
    tell('error', failure)
    tell('end', failure, undefined)
  }

  function start(): void {
    if (state === 'running' || state === 'ended') return
    const first = state === 'waiting'
    state = 'running'
    if (first) {
      // Success and failure both tell 'end', so either way the file leaves the list of those under
      // way.
      self.on('end', setOut(data))
      tell('start', { name: data.name, size: data.size })
    }
    void run()
  }

  const self: Upload = {
    start,
    resume: start,
    pause: () => void (state === 'running' && (state = 'paused')),
    abort: () => end(new Failure('upload.aborted')),
    progress: () => progress.value,
    on(event: string, listener: (...told: never[]) => void) {
      ;(told[event] ??= []).push(listener)
      return self
    },
  }
  return self
}

export const openUploads = (): void => setSender(upload)
