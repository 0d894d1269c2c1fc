import { shallowRef } from '@vue/reactivity'

/** Without a sign of the server for so long it is asked for one; sooner while somebody waits for an answer. */
const ASK = 10_000
const ASK_FOR_ANSWER = 2000
/**
 * From then on: the device goes on as without a signal, the link is given up. The first is a little less than two beats,
 * since timers are inexact.
 */
const PATIENCE = { silence: 4500, end: 35_000 }
/** Of a long answer that is on its way the browser tells nothing before its end. */
const WITH_LONG_ANSWER = { silence: 20_000, end: 65_000 }
const BEAT = 2500
/** By then the server has given up whoever says nothing: a phone that slept so long wakes up to a dead link. */
const GIVEN_UP = 75_000

/** By then somebody wonders what becomes of the work that he has saved. */
const WONDERS = 3000

const silent = shallowRef(false)
/** The server has given no sign for a while; reactive. */
export const isSilent = (): boolean => silent.value

const slow = shallowRef(false)
/** The line still has work to carry that was sent a while ago; reactive. A server that has it and takes long isn't meant. */
export const isSlow = (): boolean => slow.value
/** When work was sent of which nobody knows yet whether the server has it. */
let underWay: number[] = []
/** Work was sent, and a ping after it. */
export const expectPong = (): void => void underWay.push(Date.now())
export const hearPong = (): void => void (underWay.shift(), lookAtWork())
const lookAtWork = () => void (slow.value = Date.now() - (underWay[0] ?? Infinity) >= WONDERS)

let revive = () => {}
let heard = 0
let asked: number | undefined
let unsent = 0

/** The server is there. */
export function sign(): void {
  heard = Date.now()
  asked = undefined
  if (!silent.value) return
  silent.value = false
  revive()
}

/** A link is being made, which is a question in itself. */
export function expectSign(): void {
  asked = Date.now() - ASK
  unsent = 0
  underWay = []
}

interface Line {
  /** The link that stands or is being made. */
  socket(): WebSocket | undefined
  isAwaited(): boolean
  /** An answer has begun to arrive. */
  isReceiving(): boolean
  ask(): void
  giveUp(): void
  /** There is a sign after a silence. */
  revive(): void
}

export function watchPulse({ socket, isAwaited, isReceiving, ask, giveUp, ...line }: Line): void {
  revive = line.revive
  heard = Date.now()
  setInterval(() => {
    const now = Date.now()
    lookAtWork()
    const link = socket()
    if (!link) {
      if (now - heard >= ASK + PATIENCE.silence) silent.value = true
      return
    }
    if (asked === undefined && now - heard >= GIVEN_UP) return giveUp()
    // a large message that is on its way out is a sign too
    const { bufferedAmount } = link
    if (bufferedAmount < unsent) sign()
    unsent = bufferedAmount
    if (asked === undefined) {
      if (now - heard < (isAwaited() ? ASK_FOR_ANSWER : ASK)) return
      asked = now
      return ask()
    }
    // counted from the question: a phone that slept has heard nothing, and asked nothing either
    const { silence, end } = isReceiving() ? WITH_LONG_ANSWER : PATIENCE
    if (now - asked >= silence) silent.value = true
    if (now - asked >= end) giveUp()
  }, BEAT)
}
