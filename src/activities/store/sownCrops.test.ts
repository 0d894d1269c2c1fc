/*
 * Plays a page that ends with its question about crops unanswered, and the next page that asks it
 * again. A map stands in for the device's storage and outlives the first question, while the
 * mocked form notes each question and stays pending until its answer is called. The first one is
 * never answered, so its record is still there for askAboutLeft.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { Written } from '../ui/form/sownCrop.ts'
import { askAboutCrops, askAboutLeft, takeBackSown } from './sownCrops.ts'

const device = vi.hoisted(() => new Map<string, string>())
vi.mock('../../platform/browser.ts', () => ({
  connected: () => true,
  user: () => ({}),
  storageArea: () => ({
    keys: () => Promise.resolve([...device.keys()]),
    getItem: (key: string) => Promise.resolve(JSON.parse(device.get(key) ?? 'null') as unknown),
    setItem: (key: string, value: unknown) => Promise.resolve(device.set(key, JSON.stringify(value))),
    removeItem: (key: string) => Promise.resolve(device.delete(key)),
  }),
}))
/** Each question, and how it is answered. */
const asked = vi.hoisted((): { works: unknown; answer: () => void }[] => [])
vi.mock('../ui/form/sownCrop.ts', () => ({
  offerOfCrops: (works: unknown) => () =>
    Promise.resolve(() => new Promise<void>(answer => asked.push({ works, answer }))),
}))
beforeEach(() => {
  device.clear()
  asked.length = 0
})

/**
 * Only works with a crop input are held, so without one nothing would be left to ask.
 */
const sowing = (note: string) =>
  ({ _id: 'a', note, inputs: [{ input_type: 'crop' }] }) as unknown as NonNullable<Written[1]> & { _id: string }
const [before, now] = [sowing('v září'), sowing('v říjnu')]

test.each<[what: string, start: () => Promise<unknown>, question: Written]>([
  ['moved', () => askAboutCrops([[now, before]]), [now, before]],
  ['brought back', () => askAboutCrops([[now]]), [now, undefined]],
  ['taken back', () => takeBackSown([before], () => Promise.resolve()), [undefined, before]],
])(
  'whoever ends the page in place of saying what becomes of the crops is asked by the next one: %s',
  async (_, start, question) => {
    // Not awaited, since it waits for an answer that never comes.
    start().catch(console.error)
    await vi.waitUntil(() => asked.length)
    const next = askAboutLeft()
    await vi.waitUntil(() => asked.length > 1)
    expect(asked[1]!.works).toEqual([question])
    asked[1]!.answer()
    await next
    // The answer has removed the key, so this look adds no third question.
    await askAboutLeft()
    expect(asked).toHaveLength(2)
  },
)
