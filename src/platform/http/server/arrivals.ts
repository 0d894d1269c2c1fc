import type { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'
import type { Writable } from 'node:stream'
import { isLate, later } from '../../link/server/turns.ts'

const KILOBYTE = 1024
/** Bytes of a portion. The shortest holds a page's usual request. */
const PORTION = { least: 2 * KILOBYTE, most: 64 * KILOBYTE }
/** Milliseconds after which the next one is shorter. */
const LONG = 0.5

/** Whoever comes through a proxy shares its address with all others. */
export const lineOf = ({ remoteAddress, remotePort }: Socket): string => `${remoteAddress} ${remotePort}`

/** Requests of one connection that wait for an answer; browsers send the next one only after that. */
const MOST_OPEN = 20
interface Line {
  open: number
  /** Where its last request came from: through a proxy several may share a connection, one after the other. */
  place: string
  /** The last message of a device, which may close its side of the connection behind it. */
  message?: IncomingMessage
  goOn?: (() => void) | undefined
}
const lines = new WeakMap<Socket, Line>()

/** A request has begun: while many of its connection are open, nothing more is read there. */
export function countOpen(socket: Socket, answer: Writable): void {
  const line = lines.get(socket)!
  line.open++
  answer.once('close', () => {
    line.open--
    line.goOn?.()
    line.goOn = undefined
  })
}

export function setPlace(socket: Socket, place: string): void {
  lines.get(socket)!.place = place
}

/** Whoever ends a connection has mostly left, and his requests end with it; a device still reads the answer. */
export function answerBeforeEnd(message: IncomingMessage): void {
  lines.get(message.socket)!.message = message
}

/**
 * What a connection brings is read in portions, each in its turn: a few kilobytes may be hundreds of requests, or a body in
 * thousands of pieces, and others would have to wait until all that has arrived is done.
 */
export function readInPortions(socket: Socket): void {
  const [push, read] = [socket.push.bind(socket), socket._read.bind(socket)]
  const whose = lineOf(socket)
  /** It ends with null. */
  const arrived: (Buffer | null)[] = []
  let most = PORTION.least
  let takesMore = true
  const line: Line = { open: 0, place: whose }
  lines.set(socket, line)
  const goOn = () => {
    if (socket.destroyed) return
    const isAwaited = arrived[0] === null && line.open > 0 && line.message?.complete
    if (line.open >= MOST_OPEN || isAwaited) return void (line.goOn = () => later(goOn, whose, line.place))
    const piece = arrived.shift()!
    if (piece && piece.length > most) arrived.unshift(piece.subarray(most))
    const begun = performance.now()
    takesMore = push(piece && piece.subarray(0, most))
    const isLong = performance.now() - begun > LONG
    most = isLong ? Math.max(most / 2, PORTION.least) : Math.min(most * 2, PORTION.most)
    if (arrived.length) later(goOn, whose, line.place)
  }
  socket.push = (piece: Buffer | null) => {
    if (arrived.push(piece) === 1) {
      if (isLate()) later(goOn, whose, line.place)
      else goOn()
    }
    return takesMore && !arrived.length
  }
  socket._read = size => {
    if (!arrived.length) read(size)
  }
  // the parser of requests would otherwise take the bytes past the stream
  const nobody = () => {}
  socket.on('data', nobody).off('data', nobody)
}
