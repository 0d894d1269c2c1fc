import { shallowRef, watch } from 'vue'
import { connected, storageArea, user } from '../../platform/browser.ts'
import { same } from '../../platform/data.ts'
import { ActivitiesApi } from '../data/activities.ts'
import type { Said } from '../data/selectedActivities.ts'
import type { Written } from '../ui/form/sownCrop.ts'

// A sowing that is moved, taken back or brought back may leave a crop behind that never grew, or none. Until somebody has said
// what is to become of that, the device keeps the question: where the page ends first, the next one asks.
const held = storageArea('TIME_CACHE')
const PREFIX = 'crops of '
const keyOf = ([work, stored]: Written) => PREFIX + (stored ?? work)?._id
const isSown = (work: Written[number]) => !!work?.inputs?.some(({ input_type }) => input_type === 'crop')
const sowingsIn = (works: readonly Written[]) => works.filter(both => both.some(isSown))
const hold = (works: readonly Written[]) =>
  Promise.all(sowingsIn(works).map(both => held.setItem(keyOf(both), { work: both[0], stored: both[1] })))
const forget = (works: readonly Written[]) => Promise.all(sowingsIn(works).map(both => held.removeItem(keyOf(both))))

/** One question about all the crops that these works have founded, or should have, if there is anything to be put right. */
export async function askAboutCrops(works: readonly Written[]): Promise<void> {
  if (!works.length) return
  await hold(works)
  const { offerOfCrops } = await import('../ui/form/sownCrop.ts')
  const ask = await offerOfCrops(works)?.()
  await ask?.()
  await forget(works)
}

/** How often this page has said what becomes of sown crops: what waits for that is to be looked up anew. */
export const answers = shallowRef(0)

/** Asks about all that colleagues have sown, or taken back, who record no crops. */
export async function askAboutUnasked(): Promise<void> {
  const sowings = await ActivitiesApi.getUnaskedSowings.call()
  const { offerOfSowings } = await import('../ui/form/sownCrop.ts')
  const asked = new Map(sowings.map(sowing => [sowing._id, sowing]))
  // without a signal nobody knows; what somebody else has settled is asked no more, and what was sown since has a question of its own
  const isStillAsked = async () =>
    connected() && (await ActivitiesApi.getUnaskedSowings.call()).every(now => same(asked.get(now._id) ?? now, now))
  const ask = await offerOfSowings(sowings, [...asked.keys()], isStillAsked)?.()
  if (ask) return ask()
  // somebody else has been asked by now
  answers.value++
}

/** Archives or deletes works, and asks then about their crops. */
export async function takeBackSown<T>(
  works: readonly Said[] | Promise<readonly Said[]>,
  takeBack: () => Promise<T>,
): Promise<T> {
  const gone = Promise.resolve(works).then(all => sowingsIn(all.map(work => [undefined, work])))
  gone.then(hold).catch(console.error)
  try {
    const done = await takeBack()
    gone.then(askAboutCrops).catch(console.error)
    return done
  } catch (failure) {
    gone.then(forget).catch(console.error)
    throw failure
  }
}

const isReady = () => connected() && !!user()

/** What an ended page has left open. Once there is a signal, the server is told first what that had left unsent. */
export async function askAboutLeft(): Promise<void> {
  const keys = (await held.keys()).filter(key => key.startsWith(PREFIX))
  const left = await Promise.all(keys.map(key => held.getItem<{ work?: Said; stored?: Said }>(key)))
  const works = left.flatMap(both => (both ? [[both.work, both.stored] as const] : []))
  if (works.length && !isReady()) await new Promise(done => watch(isReady, done, { once: true }))
  await askAboutCrops(works)
}
