import { shallowRef } from '@vue/reactivity'

/** Without a sign of the server for so long: it is asked for one, the page says so in words, the link is given up. */
const ASK = 10_000
const WORDS = 15_000
const END = 45_000
const BEAT = 2500
/** By then the server has given up whoever says nothing: a phone that slept so long wakes up to a dead link. */
const GIVEN_UP = 75_000

const silent = shallowRef(false)
/** The server has given no sign for a while; reactive. */
export const isSilent = (): boolean => silent.value

let heard = 0
let asked: number | undefined
let unsent = 0

/** The server is there. */
export function sign(): void {
  heard = Date.now()
  asked = undefined
  silent.value = false
}

/** A link is being made, which is a question in itself. */
export function expectSign(): void {
  asked = Date.now() - ASK
  unsent = 0
}

interface Line {
  /** The link that stands or is being made. */
  socket(): WebSocket | undefined
  ask(): void
  giveUp(): void
}

export function watchPulse({ socket, ask, giveUp }: Line): void {
  heard = Date.now()
  setInterval(() => {
    const now = Date.now()
    const link = socket()
    if (!link) {
      if (now - heard >= WORDS) silent.value = true
      return
    }
    if (asked === undefined && now - heard >= GIVEN_UP) return giveUp()
    // a large message that is on its way out is a sign too
    const { bufferedAmount } = link
    if (bufferedAmount < unsent) sign()
    unsent = bufferedAmount
    if (asked === undefined) {
      if (now - heard < ASK) return
      asked = now
      return ask()
    }
    // counted from the question: a phone that slept has heard nothing, and asked nothing either
    const silence = ASK + now - asked
    if (silence >= WORDS) silent.value = true
    if (silence >= END) giveUp()
  }, BEAT)
}
