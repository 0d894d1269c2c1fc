import { getCurrentScope, onScopeDispose, shallowReactive } from 'vue'
import { Fields, FieldsApi } from '../../fields/data/fields.ts'
import { onUserChange, subscribeByName, type Subscription } from '../../platform/browser.ts'

interface Entry extends Subscription {
  started: number
  /** Screens that hold it now; once there is none, it expires. */
  holders: number
  expiry: ReturnType<typeof setTimeout> | undefined
  stopNow(): void
}

const MOST = 25
const KEPT = 60 * 60_000

const cache = shallowReactive<Record<string, Entry>>({})
const entries = () => Object.entries(cache)

function opened(key: string, name: string, args: unknown[]): Entry {
  const oldest = entries().sort(([, a], [, b]) => a.started - b.started)
  for (const [, entry] of oldest.slice(0, Math.max(0, oldest.length - MOST + 1))) entry.stopNow()
  const subscription = subscribeByName(name, args)
  const entry: Entry = {
    ...subscription,
    started: 0,
    holders: 0,
    expiry: undefined,
    stopNow() {
      clearTimeout(entry.expiry)
      // a screen may let go of it long after it was stopped, and another may stand in its place by then
      if (cache[key] !== entry) return
      subscription.stop()
      delete cache[key]
    },
  }
  cache[key] = entry
  return entry
}

/** Subscriptions that screens share. They stay open for an hour after the last screen has let them go. */
export const subsCache = {
  cache,

  subscribe(name: string, ...args: unknown[]): Entry {
    const key = JSON.stringify([name, ...args])
    const entry = cache[key] ?? opened(key, name, args)
    clearTimeout(entry.expiry)
    entry.started = Date.now()
    if (getCurrentScope()) {
      entry.holders++
      onScopeDispose(() => {
        if (--entry.holders === 0) entry.expiry = setTimeout(entry.stopNow, KEPT)
      })
    }
    return entry
  },

  /** Reactive. */
  ready: (): boolean => entries().every(([, entry]) => entry.ready()),

  /** Keeps fields in the mirror that were fetched by a call. */
  addFieldToSubscription(ids: readonly string[]): void {
    const known = Fields.find()
      .frozen()
      .map(field => field._id)
    subsCache.subscribe(FieldsApi.PUB.ALL_LIST.name, [...new Set([...known, ...ids])])
  },
}

// another user is not to find the former one's land still open
onUserChange(() => entries().forEach(([, entry]) => entry.stopNow()))
