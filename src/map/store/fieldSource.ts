import { dayOf, endOfDay } from '../../core/data/dates.ts'
import { hectaresOn } from '../../fields/data/pastLand.ts'
import { cachedCall, ClientStorage } from '../../shell/offers.ts'
import { getLandVersion } from '../data/landVersion.ts'
import type { FieldOnMap } from './screen.ts'
import { hasSignal } from './withSignal.ts'

const VERSION_KEY = 'orvMapLandVersion'
/** Stands apart from the server's answers, which go as soon as any land has changed. */
const LAST_SEEN_KEY = 'orvMapLand'

export const isToday = (day: Date): boolean => dayOf(day) === dayOf(new Date())

/** What a field had on the day that a map shows. Whoever draws it anew changes what it has now, and sees that at once. */
export const hectaresShown = (field: FieldOnMap, day: Date): number | undefined =>
  isToday(day) ? field.size : hectaresOn(field, day)

/** Where the fields of a day come from. */
export interface FieldSource {
  ids: readonly string[]
  /** Nothing when they can't be had now. */
  get(ids: string[]): FieldOnMap[] | Promise<FieldOnMap[] | undefined>
}

const ask = <T>(method: string, ...args: unknown[]) =>
  new Promise<T>((resolve, reject) => {
    const told = (failure: unknown, found?: T) =>
      failure
        ? reject(failure instanceof Error ? failure : new Error('No answer', { cause: failure }))
        : resolve(found!)
    void cachedCall(method, ...args, told)
  })

const getFromServer = (ids: string[], day: Date) =>
  ask<FieldOnMap[]>('Orvana_Fields_GetByIds', ids, day).catch((failure: unknown) => {
    console.warn(failure)
    return undefined
  })

/** The server tells which fields a day has; without a signal the device does, as it has seen the farm last. */
export function fieldSources() {
  let isUnchecked = false

  /** What the device has kept is dropped as soon as anybody in the farm has changed its land. */
  async function dropOldAnswers(): Promise<void> {
    // without the server, old land is better than none
    isUnchecked = !hasSignal()
    if (isUnchecked) return
    const version = await getLandVersion.call().catch(() => null)
    if (!version || localStorage.getItem(VERSION_KEY) === version) return
    await ClientStorage.clearByPattern('CACHE', 'Orvana_Fields_Get')
    localStorage.setItem(VERSION_KEY, version)
  }

  /** All of the farm, as it was on the map last; nothing where the device has never seen it whole. */
  const lastSeen = () => ClientStorage.TIME_CACHE.getItem<FieldOnMap[]>(LAST_SEEN_KEY)

  async function sourceFor(day: Date): Promise<FieldSource> {
    await dropOldAnswers()
    const seen = isUnchecked && isToday(day) ? await lastSeen() : null
    if (seen) {
      const byId = new Map(seen.map(field => [field._id, field]))
      return { ids: [...byId.keys()], get: ids => ids.map(id => byId.get(id)!) }
    }
    // one answer for the whole day, with what began today
    const wholeDay = endOfDay(day)
    return { ids: await ask('Orvana_Fields_GetListWithBoundaries', wholeDay), get: ids => getFromServer(ids, wholeDay) }
  }

  return {
    sourceFor,
    /** Nobody could tell whether the land that was asked for last has changed since. */
    isUnchecked: () => isUnchecked,
    lastSeen,
    /** For a map that is opened where there is no signal. */
    keepSeen: (fields: FieldOnMap[]): void => void ClientStorage.setItem('TIME_CACHE', LAST_SEEN_KEY, fields),
  }
}
