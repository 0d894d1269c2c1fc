import type { WebSocket } from 'ws'

const KILOBYTE = 1024
/** Signs that may be on their way to a browser: on the slowest line, on one that nobody knows yet, and on a quick one. */
const ON_WAY = { least: 32 * KILOBYTE, first: 128 * KILOBYTE, most: 2048 * KILOBYTE }
/** Milliseconds after which a quick line has brought them. */
const QUICK = 500
/** What takes so many times as long as the quickest sign has waited behind others: more would only wait longer. */
const WAITED = 1.5
/** Signs that a browser may owe. One that never gives any is sent no more questions. */
const MOST_ASKED = 100

/**
 * Documents leave as the line takes them: whatever has set out already stands before the answer that somebody waits for, and
 * on a slow line for half a minute.
 */
export class Pace {
  private readonly socket: WebSocket
  private most = ON_WAY.first
  /** Milliseconds of the quickest sign. A line over a satellite may be broad, and still takes long for each. */
  private quickest = Infinity
  private sent = 0
  private arrived = 0
  /** How much had been sent when the browser was asked for a sign, and when that was. */
  private readonly asked: { sent: number; at: number }[] = []
  private goOn: (() => void) | undefined

  constructor(socket: WebSocket) {
    this.socket = socket
    socket.on('pong', (data: Buffer) => this.hear(Number(data)))
  }

  count(length: number): void {
    this.sent += length
  }

  isFull(): boolean {
    return this.sent - this.arrived >= this.most
  }

  whenFree(work: () => void): void {
    this.goOn = work
  }

  /** Follows what was counted. Every browser answers it by itself, and what is small needs none. */
  ask(): void {
    const { sent, socket } = this
    const isSmall = sent - (this.asked.at(-1)?.sent ?? this.arrived) < ON_WAY.least / 2
    if (isSmall || this.asked.length === MOST_ASKED || socket.readyState !== socket.OPEN) return
    this.asked.push({ sent, at: performance.now() })
    socket.ping(String(sent))
  }

  /** Of several signs a browser may give only the last. */
  private hear(sent: number): void {
    const answered = this.asked.findIndex(each => each.sent === sent)
    const sign = this.asked.splice(0, answered + 1).at(-1)
    if (!sign) return
    this.arrived = sign.sent
    const took = performance.now() - sign.at
    this.quickest = Math.min(this.quickest, took)
    const { goOn, most } = this
    if (took > Math.max(QUICK, WAITED * this.quickest)) this.most = Math.max(most / 2, ON_WAY.least)
    else if (goOn) this.most = Math.min(most * 2, ON_WAY.most)
    this.goOn = undefined
    goOn?.()
  }
}
