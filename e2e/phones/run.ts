// Random days of two people whose phones lose their signal: they write down and correct the same works, save them at once or
// later, answer what they are asked, and their pages end at any moment. In the end each work has what was said last.
import * as fc from 'fast-check'
import { build } from '../../scripts/build.ts'
import { Client } from '../../src/platform/testing/server/client.ts'
import { people, picture, startFarm } from '../help/farm.ts'
import { type Day, Person } from './person.ts'
import { faultOf, type Kind, kinds, PLAN, type Work } from './works.ts'

const [MINUTE, HOUR] = [60_000, 3_600_000]
/** What both do together on a day, before they finish what is open. */
const STEPS = 22
/** Times that each of them answers or saves something in the end: by then nothing should be open. */
const MOST_ROUNDS = 25

/** More than a day takes. */
const CHANCES = 5000
/** The same seed gives the same chances. */
async function chancesOf(seed: number): Promise<() => number> {
  const drawn = await fc.sample<number>(fc.nat(999_999), { seed, numRuns: CHANCES, plugins: [fc.unbiased()] })
  let taken = 0
  return () => drawn[taken++]! / 1_000_000
}

/** Plays days from this seed on, each with works of its own. False if one of them went wrong. */
export async function playPhones(seed: number, minutes: number): Promise<boolean> {
  const failure = await build()
  if (failure) throw new Error(failure)
  const farm = await startFarm()
  const [farmer, driver] = await Promise.all(
    (['farmer', 'driver'] as const).map(async name => {
      const client = await Client.connect(Number(new URL(farm.url).port))
      await client.signIn(people[name], farm.password)
      return client
    }),
  )
  const field = await farmer!.call<string>('Orvana_Fields_CreateField', {
    name: 'Horní',
    size: 2,
    valid_from: new Date(Date.now() - 9000 * HOUR),
  })
  const recorded = (kind: Kind) =>
    farmer!.call<Work[]>('Kelmora_Activities_GetTimeline', {
      activityType: kinds[kind],
      from: new Date(Date.now() - 48 * HOUR),
    })

  /** Yesterday's works: two are done, and one is still planned for both. */
  async function writeDown(done: readonly Kind[]): Promise<Map<Kind, Work>> {
    const morning = new Date(Date.now() - 24 * HOUR).setHours(6, 0, 0, 0)
    const works = new Map<Kind, Work>()
    for (const [i, kind] of [...done, PLAN].entries()) {
      const work = {
        activity_type: kinds[kind],
        from_date: new Date(morning + i * 5 * HOUR),
        to_date: new Date(morning + (i * 5 + 1) * HOUR),
        land_areas: [{ land_area_id: field, covered_area: 2 }],
        ...(kind === PLAN
          ? { done: false, assignees: [farmer!.userId, driver!.userId] }
          : { done: true, driver_id: driver!.userId }),
      }
      works.set(kind, await farmer!.call<Work>('Kelmora_Activities_SubmitActivity', work))
    }
    return works
  }

  /** What went wrong, if anything did. */
  async function play(day: Day, both: readonly Person[], before: ReadonlyMap<Kind, Work>): Promise<string | undefined> {
    async function step(person: Person, how: 'act' | 'finish'): Promise<boolean> {
      try {
        return await person[how]()
      } catch (failure) {
        // what he was about to press may be gone by then, but a page that answers no more is a fault
        if ((failure as Error).name !== 'TimeoutError') throw failure
        day.told.push(`${person.name} can't: ${(failure as Error).message.split('\n')[0]}`)
        const late = new Promise(resolve => setTimeout(resolve, 15_000))
        if (!(await Promise.race([person.page.evaluate(() => true), late])))
          throw new Error('The page is frozen', { cause: failure })
        return true
      }
    }
    for (let i = 0; i < STEPS; i++) await step(both[Math.floor(day.chance() * both.length)]!, 'act')
    day.told.push('Both have a signal, and finish what is open')
    for (let [rounds, quiet] = [0, 0]; quiet < 3; rounds++) {
      if (rounds > MOST_ROUNDS) return 'it never ends'
      const isBusy = [await step(both[0]!, 'finish'), await step(both[1]!, 'finish')].includes(true)
      quiet = isBusy ? 0 : quiet + 1
      await new Promise(resolve => setTimeout(resolve, 1200))
    }
    for (const { page, name } of both)
      if (await page.getByText(/ček(á|ají) na signál/).isVisible()) return `something still waits with the ${name}`
    for (const kind of day.works) {
      const fault = faultOf(kind, before.get(kind), await recorded(kind), day.typed)
      if (fault) return fault
    }
    return undefined
  }

  let isSound = true
  const [first, end] = [seed, Date.now() + minutes * MINUTE]
  for (; Date.now() < end; seed++) {
    const [one, other, ...left] = (Object.keys(kinds) as Kind[]).filter(kind => kind !== PLAN)
    const before = await writeDown([one!, other!])
    const day: Day = { chance: await chancesOf(seed), works: new Set(before.keys()), left, typed: [], told: [] }
    const both = [await Person.of(farm, 'farmer', day), await Person.of(farm, 'driver', day)]
    const fault = await play(day, both, before).catch((failure: Error) => failure.stack)
    if (fault) {
      isSound = false
      const pictures = await Promise.all(both.map(({ page, name }) => picture(page, `phones-${seed}-${name}`)))
      console.log([`Day ${seed}: ${fault}`, ...day.told, ...pictures].join('\n  '))
    }
    for (const person of both) await person.leave()
    const id = (await Promise.all([...day.works].map(recorded))).flat().map(({ _id }) => _id)
    await farmer!.call('Kelmora_Activities_ArchiveActivity', { id })
  }
  console.log(`${seed - first} days`, ...farm.complaints)
  for (const client of [farmer, driver]) client!.close()
  await farm.close()
  return isSound && !farm.complaints.length
}
