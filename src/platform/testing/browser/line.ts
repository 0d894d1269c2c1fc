/*
 * Plays the far end of a socket within a test. What the page sends is decoded into `heard`, while
 * `tell`, `greet` and `cut` call the handlers that the page has set. Each instance adds itself to
 * the static `all`, which nothing here empties, so `last` is the one made most recently.
 */
import {
  decode,
  encode,
  type CancelMessage,
  type MethodMessage,
  type ToBrowser,
  type ToServer,
} from '../../link/wire.ts'

/** The server's end of a link. It answers nothing by itself. */
export class Line {
  static readonly OPEN = 1
  static all: Line[] = []
  static get last(): Line {
    return Line.all.at(-1)!
  }
  readyState = 0
  bufferedAmount = 0
  readonly heard: ToServer[] = []
  onopen?: (() => void) | null
  onmessage?: ((event: { data: string | ArrayBuffer }) => void) | null
  onclose?: (() => void) | null
  constructor() {
    Line.all.push(this)
  }
  send(text: string) {
    this.heard.push(decode(text) as ToServer)
  }
  /**
   * Only the state changes; `onclose` runs in `cut` alone.
   */
  close() {
    this.readyState = 3
  }
  tell(message: ToBrowser) {
    this.onmessage?.({ data: encode(message) })
  }
  async greet() {
    this.readyState = Line.OPEN
    this.onopen?.()
    this.tell({ msg: 'connected', session: '' })
    await worked()
  }
  async cut() {
    this.readyState = 3
    this.onclose?.()
    await worked()
  }
  get cancels() {
    return this.heard.filter(({ msg }) => msg === 'cancel') as CancelMessage[]
  }
  get calls() {
    return this.heard.filter(({ msg }) => msg === 'method') as MethodMessage[]
  }
}

/** What has arrived is taken in by way of messages, which no clock holds up. */
export async function worked(): Promise<void> {
  for (let turn = 0; turn < 5; turn++)
    await new Promise<void>(resolve => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => {
        // An open port with a listener would keep Node from ending.
        port1.close()
        resolve()
      }
      port2.postMessage(undefined)
    })
}
