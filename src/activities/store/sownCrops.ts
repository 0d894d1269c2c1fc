import { watch } from 'vue'
import { connected, storageArea, user } from '../../platform/browser.ts'
import type { Said } from '../data/selectedActivities.ts'
import type { Written } from '../ui/form/sownCrop.ts'

/** One question about all the crops that these works have founded, or should have, if there is anything to be put right. */
export async function askAboutCrops(works: readonly Written[]): Promise<void> {
  const { offerOfCrops } = await import('../ui/form/sownCrop.ts')
  const ask = await offerOfCrops(works)?.()
  await ask?.()
}

// A sowing that is taken back may leave a crop behind that never grew. Until somebody has said what is to become of that, the
// device keeps the sowing: where the page ends first, the next one asks.
const held = storageArea('TIME_CACHE')
const PREFIX = 'taken back '
const keyOf = ({ _id }: Said) => PREFIX + _id
const forget = (sowings: readonly Said[]) => Promise.all(sowings.map(work => held.removeItem(keyOf(work))))

async function askAboutGone(sowings: readonly Said[]): Promise<void> {
  if (sowings.length) await askAboutCrops(sowings.map(work => [undefined, work]))
  await forget(sowings)
}

/** Archives or deletes works, or gives them up, and asks then about their crops. */
export async function takeBackSown<T>(
  works: readonly Said[] | Promise<readonly Said[]>,
  takeBack: () => Promise<T>,
): Promise<T> {
  const sowings = Promise.resolve(works).then(all =>
    all.filter(({ inputs }) => inputs?.some(({ input_type }) => input_type === 'crop')),
  )
  sowings.then(kept => kept.forEach(work => void held.setItem(keyOf(work), work))).catch(console.error)
  try {
    const done = await takeBack()
    sowings.then(askAboutGone).catch(console.error)
    return done
  } catch (failure) {
    sowings.then(forget).catch(console.error)
    throw failure
  }
}

const isReady = () => connected() && !!user()

/** What an ended page has left open. Once there is a signal, the server is told first what that had left unsent. */
export async function askAboutLeft(): Promise<void> {
  const keys = (await held.keys()).filter(key => key.startsWith(PREFIX))
  const left = (await Promise.all(keys.map(key => held.getItem<Said>(key)))).flatMap(work => work ?? [])
  if (left.length && !isReady()) await new Promise(done => watch(isReady, done, { once: true }))
  await askAboutGone(left)
}
