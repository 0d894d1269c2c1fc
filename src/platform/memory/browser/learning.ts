import { effect, watch } from 'vue'
import { loginToken, user, userId } from '../../accounts/browser/session.ts'
import { AccountsApi, type SignedIn } from '../../accounts/users.ts'
import { areas, type Kept, type Question } from '../../areas/browser/area.ts'
import { randomId } from '../../documents/ids.ts'
import type { Document } from '../../documents/types.ts'
import { ownChanges, waitingChanges, watchStored } from '../../link/browser/calls.ts'
import { type Answered, connected, isAwaited, linkAddress } from '../../link/browser/link.ts'
import { openSocket } from '../../link/browser/socket.ts'
import { encode, type ToBrowser, type ToServer } from '../../link/wire.ts'
import { forget, knowsFarm, type Memory, remember, rememberStored } from './memory.ts'

/**
 * Milliseconds: until the page is done with its own questions; until they are asked anew, and sooner where this person
 * has stored something himself; until the server is given up; from what a screen shows to its place on the device.
 */
const LATER = 3000
const EVERY = 30 * 60_000
const AFTER_CHANGES = 3 * 60_000
const PATIENCE = 120_000
const SOON = 1000

/**
 * Questions under way. One by one they take ten seconds on a weak signal, and whoever is new on a phone may be out of reach by
 * then; all together they would stand before what the page itself waits for.
 */
const AT_ONCE = 8

interface Questions {
  subscriptions: readonly Question[]
  answers: readonly Question[]
}

/**
 * Asks all that the forms may ask, over a link of its own: the page sees nothing of it, and nobody's next call has to wait.
 */
export function ask(address: string, resume: string, { subscriptions, answers }: Questions): Promise<Memory> {
  const documents = new Map<string, Map<string, Document>>()
  const memory: Memory = { at: new Date(), subscriptions: {}, documents: [], answers: [] }
  const open = new Set<string>()
  const questions = [
    ...subscriptions.map(([name, ...params], i) => ({ msg: 'sub' as const, id: `s${i}`, name, params })),
    ...answers.map(([method, ...params], i) => ({ msg: 'method' as const, id: `a${i}`, method, params })),
  ]
  return new Promise((done, failed) => {
    const socket = openSocket(address, { hear, closed: () => end(new Error('The link was lost')) })
    const post = (message: ToServer) => {
      // what had arrived before the end of the link is still heard after it
      if (socket.readyState === WebSocket.OPEN) socket.send(encode(message))
    }
    const end = (fault?: Error) => {
      clearTimeout(timer)
      socket.onclose = socket.onmessage = null
      socket.close()
      if (fault) return failed(fault)
      memory.documents = [...documents].map(([name, held]) => [name, [...held.values()]])
      done(memory)
    }
    const timer = setTimeout(() => end(new Error('The server takes too long')), PATIENCE)

    function askNext() {
      while (questions[0] && open.size < AT_ONCE) {
        const question = questions.shift()!
        open.add(question.id)
        post(question)
      }
      if (!open.size) end()
    }
    const settle = (id: string, take: () => void) => {
      if (!open.delete(id)) return
      take()
      askNext()
    }
    const settleSubscription = (id: string, error: Memory['subscriptions'][string]) =>
      settle(id, () => (memory.subscriptions[subscriptions[Number(id.slice(1))]![0]] = error))
    function hear(message: ToBrowser) {
      switch (message.msg) {
        case 'connected':
          return post({ msg: 'method', id: 'login', method: AccountsApi.login.name, params: [{ resume }] })
        case 'ping':
          return post({ msg: 'pong' })
        case 'added':
        case 'changed': {
          const { collection, id, fields } = message
          let held = documents.get(collection)
          if (!held) documents.set(collection, (held = new Map<string, Document>()))
          held.set(id, { ...held.get(id), ...fields, _id: id })
          return
        }
        case 'removed':
          return void documents.get(message.collection)?.delete(message.id)
        case 'ready':
          return message.subs.forEach(id => settleSubscription(id, null))
        case 'nosub':
          return settleSubscription(message.id, message.error ?? null)
        case 'result': {
          const { id, result, error } = message
          if (id !== 'login') {
            const answer: Answered = error ? { error } : { result }
            const [method, ...params] = answers[Number(id.slice(1))]!
            return settle(id, () => memory.answers.push([method, params, answer]))
          }
          if (error || (result as SignedIn).id !== userId()) return end(new Error('Somebody else is here by now'))
          return askNext()
        }
      }
    }
  })
}

/** Whose memory it is: that of another farm says nothing of this one. */
const whose = () => {
  const farm = user()?.companyId
  return connected() && userId() ? `${userId()!}/${farm ?? ''}` : undefined
}
let last = { whose: '', at: 0 }
/**
 * Whoever is new on a device is mostly new on the farm, and his colleagues are just entering what he will need: the server is
 * asked anew soon, and then ever more seldom.
 */
let pauseNow = EVERY
/** What was stored from this page since then is missing in what the device remembers. */
let isOutdated = false

type Seen = Map<string, { at: Date; document: Readonly<Document> }>
/** What somebody has seen on this page, by its kind and id; it may have left the screen by now. */
const seen = new Map<string, Seen>()
/** What was seen before is a part of what the server has told. */
let told = new Date(0)
/** Several pages may see something before the server is asked anew. */
const page = randomId()

/** What came by itself, as a colleague's plan does, costs no question: it is written down as it is shown. */
function watchShown(name: string, shown: () => readonly Readonly<Document>[]): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = effect(
    () => {
      if (!whose()) return
      // of a change that waits the device has what was typed, and the server may refuse it
      const waiting = new Set(waitingChanges().flatMap(({ written }) => written ?? []))
      const held: Seen = seen.get(name) ?? new Map<string, never>()
      seen.set(name, held)
      const news = shown()
        .filter(({ _id }) => !waiting.has(_id))
        .filter(each => held.get(each._id)?.document !== each)
      if (!news.length) return
      for (const document of news) held.set(document._id, { at: new Date(), document })
      const newer = [...held.values()].filter(({ at }) => at >= told).map(({ document }) => document)
      void rememberStored(`${page}/${name}`, name, newer)
    },
    { scheduler: () => (timer ??= setTimeout(() => ((timer = undefined), look()), SOON)) },
  )
}
let isWatching = false
function watchScreens(kept: readonly { default: Kept }[]): void {
  if (isWatching) return
  isWatching = true
  for (const { default: area } of kept)
    for (const [name, shown] of Object.entries(area.shown ?? {})) watchShown(name, shown)
}

async function learn(pause = isOutdated ? AFTER_CHANGES : pauseNow): Promise<void> {
  const [now, token] = [whose(), loginToken()]
  if (!now || !token || (last.whose === now && Date.now() - last.at < pause)) return
  if (last.whose && last.whose !== now) {
    seen.clear()
    await forget()
  }
  last = { whose: now, at: Date.now() }
  isOutdated = false
  try {
    const kept = await Promise.all(areas.flatMap(area => area.keeps?.() ?? []))
    watchScreens(kept)
    const memory = await ask(linkAddress(), token, {
      subscriptions: [[AccountsApi.PUB.ME.name], ...kept.flatMap(each => each.default.subscriptions())],
      answers: kept.flatMap(each => each.default.answers()),
    })
    if (whose() !== now) return
    pauseNow = (await knowsFarm()) ? Math.min(EVERY, 2 * pauseNow) : AFTER_CHANGES
    await remember(memory)
    told = memory.at
  } catch (fault) {
    // the next connection brings the next attempt
    console.warn('Not remembered for later:', fault)
    last.at = 0
  }
}

/** Keeps on the device what forms need without a signal, as this person could see it last. */
export function startLearning(): void {
  watchStored(({ seed, method, params }, result) => void rememberStored(seed, method, result, params))
  // on a slow line it would take most of what the page itself waits for
  const begin = (pause: number) => setTimeout(() => void (isAwaited() ? begin(SOON) : learn()), pause)
  watch(whose, () => void begin(LATER), { immediate: true })
  watch(
    () => ownChanges().length,
    (now, before) => now < before && (isOutdated = true),
  )
  setInterval(() => void (document.hidden || learn()), 60_000)
  // a phone that is put away may be out of reach when it is taken out again
  addEventListener('visibilitychange', () => void (document.hidden && isOutdated && learn(LATER)))
}
