import { encode, GREETING, messagesIn, type ToBrowser } from '../wire.ts'

interface Ear {
  /** Something has arrived, which may still have to be unpacked. */
  sign?(): void
  hear(message: ToBrowser): void
  closed(): void
}

const unpacking = () => new DecompressionStream('deflate-raw')

/** Older browsers have no such stream, or not of this kind. */
function canUnpack(): boolean {
  try {
    return !!unpacking()
  } catch {
    return false
  }
}

const textOf = (data: string | ArrayBuffer): string | Promise<string> =>
  typeof data === 'string' ? data : new Response(new Response(data).body!.pipeThrough(unpacking())).text()

let last = Promise.resolve()
/** Unpacking takes a while, and what arrives after it waits. */
function next(work: () => void | Promise<void>): void {
  last = last.then(work).catch(console.error)
}

/** Opens a link to the server, and tells what that says in its order. */
export function openSocket(address: string, { sign, hear, closed }: Ear): WebSocket {
  const socket = new WebSocket(address)
  socket.binaryType = 'arraybuffer'
  socket.onopen = () => socket.send(encode({ ...GREETING, packed: canUnpack() }))
  socket.onmessage = ({ data }) => {
    sign?.()
    next(async () => messagesIn(await textOf(data as string | ArrayBuffer)).forEach(hear))
  }
  socket.onclose = () => next(closed)
  return socket
}
