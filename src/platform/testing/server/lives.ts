import * as fc from 'fast-check'
import type { Client } from './client.ts'

// Random lives of a whole farm. Each area says in its `server/life.ts` what people do there, which figures it tells and
// what must hold of them; a life mixes the steps of all areas, and so finds what breaks where two of them meet.

export interface Period {
  from: Date
  to: Date
}

/** What a step leaves as it was: every figure, those until yesterday, or the figures that are named. */
export type Kept = 'everything' | 'past' | readonly string[]

export interface Step<Given = never> {
  /** What the step may be given. Records are chosen by a number, with `pick`. */
  given: fc.Arbitrary<Given>
  keeps?: Kept
  /** How often it is taken, beside 1 of the others. */
  weight?: number
  /** Says what was done, in a few words; nothing where there was nothing to do it to. */
  take(life: Life, given: Given): Promise<string | undefined>
}

/** Keeps the types of what a step is given and of what it takes together. */
export const step = <Given>(taken: Step<Given>): Step => taken as unknown as Step

export interface LifeOfArea {
  /** What the farm has from its first day on. */
  begin?(life: Life): Promise<void>
  /** Areas whose records must be there when this one begins. */
  after?: readonly string[]
  /** By their names, which stand in a failure's report. */
  steps?: Readonly<Record<string, Step>>
  /** What the area tells of a period: books, sums, stocks. Its order must not depend on chance. */
  figures?: Readonly<Record<string, (life: Life, period: Period) => Promise<unknown>>>
  /** Sentences that hold after any steps; each throws where it doesn't. */
  laws?: Readonly<Record<string, (life: Life) => Promise<void>>>
}

interface Called {
  readonly name: string
  call(...given: never[]): Promise<unknown>
}
const HOUR = 3_600_000

/** One farm, its farmer, and the day that it is there. */
export class Life {
  readonly farmer: Client
  /** Who sees and writes down his own work alone. */
  readonly driver: Client
  private readonly setNow: (now: Date) => void

  constructor(farmer: Client, driver: Client, setNow: (now: Date) => void) {
    this.farmer = farmer
    this.driver = driver
    this.setNow = setNow
  }

  /** The way of a page: through the link, with all checks, and each call a second after the last. */
  call<M extends Called>(method: M, ...given: Parameters<M['call']>): ReturnType<M['call']> {
    return this.callAs(this.farmer, method, ...given)
  }

  callAs<M extends Called>(person: Client, method: M, ...given: Parameters<M['call']>): ReturnType<M['call']> {
    this.setNow(new Date(Date.now() + 1000))
    return person.call(method.name, ...given) as ReturnType<M['call']>
  }

  /** One of them by its number, whatever that is. */
  pick<T>(all: readonly T[], number: number): T | undefined {
    return all[number % Math.max(1, all.length)]
  }

  /** Local midnight so many days after today, or before it. */
  day(after: number): Date {
    const now = new Date()
    return new Date(now.getFullYear(), now.getMonth(), now.getDate() + after)
  }

  wait(minutes: number): void {
    this.setNow(new Date(Date.now() + (minutes * HOUR) / 60))
  }

  sleep(days: number): void {
    this.setNow(new Date(this.day(days).getTime() + 9 * HOUR))
  }
}

const daysGoBy = step({
  given: fc.integer({ min: 1, max: 60 }),
  weight: 2,
  keeps: 'past',
  async take(life, days) {
    life.sleep(days)
    return Promise.resolve(String(days))
  },
})

/** Steps of a life. */
const [SHORTEST, LONGEST] = [10, 25]
/** Figures that a failure names. */
const MOST_TOLD = 8
/** By then a step should have been possible once. */
const MOST_TRIED = 300

/** Figures are told of all that a life may write down. */
const FIRST_DAY = new Date(2024, 0, 1)
const LAST_DAY = new Date(2028, 11, 31, 23, 59, 59, 999)

const DIGITS = 1000
const isId = /^[0-9a-f]{24}$/
/** Figures that differ only by how computers add, or by the record that tells them, are the same. */
function plain(_: string, value: unknown): unknown {
  if (typeof value === 'number') return Math.round(value * DIGITS) / DIGITS || 0
  if (value instanceof Map) return [...value]
  return typeof value === 'string' && isId.test(value) ? undefined : value
}

type Figures = Map<string, unknown>

function differences(before: unknown, after: unknown, path: string, found: string[]): string[] {
  if (JSON.stringify(before) === JSON.stringify(after)) return found
  const isRecord = (value: unknown): value is Record<string, unknown> => !!value && typeof value === 'object'
  if (!isRecord(before) || !isRecord(after)) {
    const [was, is] = [before, after].map(value => JSON.stringify(value)?.slice(0, 300) ?? 'nothing')
    found.push(`${path}: ${was} became ${is}`)
    return found
  }
  for (const key of new Set([...Object.keys(before), ...Object.keys(after)]))
    differences(before[key], after[key], `${path}.${key}`, found)
  return found
}

type Plan = readonly { name: string; taken: Step; given: never }[]

/** What came of a life, and what was done until then, one step a line. */
class BrokenLaw extends Error {
  readonly law: string
  /** How many steps of the plan it took. */
  readonly reached: number

  constructor(law: string, reached: number, told: readonly string[], done: readonly string[]) {
    super([law, ...told.slice(0, MOST_TOLD), ...done.map((each, i) => `${i + 1}. ${each}`)].join('\n'))
    this.law = law
    this.reached = reached
  }
}

const isRefusal = (failure: unknown): boolean => {
  const { error } = failure as { error?: unknown }
  return error !== undefined && error !== 500
}

export class Lives {
  private readonly steps: readonly (readonly [string, Step])[]
  private readonly figures: readonly (readonly [string, (life: Life, period: Period) => Promise<unknown>])[]
  private readonly laws: readonly (readonly [string, (life: Life) => Promise<void>])[]
  private readonly areas: readonly LifeOfArea[]
  /** How often a step that was never taken was refused or had nothing to do: such a step proves nothing. */
  private readonly untried = new Map<string, number>()

  /** Of some areas alone when `busy` names them: their people do more in the same time. */
  constructor(areas: Readonly<Record<string, LifeOfArea>>, busy: readonly string[] = Object.keys(areas)) {
    const inOrder = new Set<string>()
    const add = (area: string) => {
      areas[area]!.after?.forEach(add)
      inOrder.add(area)
    }
    Object.keys(areas).forEach(add)
    this.areas = [...inOrder].map(area => areas[area]!)
    const named = <T>(what: (area: LifeOfArea) => Readonly<Record<string, T>> | undefined) =>
      Object.entries(areas).flatMap(([area, life]) =>
        Object.entries(what(life) ?? {}).map(([name, each]) => [`${area}: ${name}`, each] as const),
      )
    const isBusy = ([step]: readonly [string, unknown]) => busy.includes(step.split(':')[0]!)
    this.steps = [['days go by', daysGoBy], ...named(area => area.steps).filter(isBusy)]
    this.figures = named(area => area.figures)
    this.laws = named(area => area.laws)
    for (const [name, { keeps }] of this.steps)
      for (const figure of Array.isArray(keeps) ? (keeps as readonly string[]) : [])
        if (!this.figures.some(([each]) => each === figure))
          throw new Error(`${name} keeps ${figure}, which nobody tells`)
  }

  private async plans(seed: number, numRuns: number): Promise<Plan[]> {
    const each = this.steps.map(([name, taken]) => ({
      weight: taken.weight ?? 1,
      arbitrary: taken.given.map(given => ({ name, taken, given })),
    }))
    const plan: fc.Arbitrary<Plan> = fc.array(fc.oneof(...each), { minLength: SHORTEST, maxLength: LONGEST })
    return fc.sample<Plan>(plan, { seed, numRuns, plugins: [fc.unbiased()] })
  }

  /** Plays the lives of a seed, each on a farm of its own. Fails with the shortest life that breaks a law. */
  async play(seed: number, lives: number, open: () => Promise<{ life: Life; close(): Promise<void> }>): Promise<void> {
    const fault = async (plan: Plan): Promise<BrokenLaw | undefined> => {
      const { life, close } = await open()
      try {
        await this.live(life, plan)
        return undefined
      } catch (failure) {
        if (failure instanceof BrokenLaw) return failure
        throw failure
      } finally {
        await close()
      }
    }
    for (const [i, plan] of (await this.plans(seed, lives)).entries()) {
      let broken = await fault(plan)
      if (!broken) continue
      let shortest = plan.slice(0, broken.reached)
      for (let at = shortest.length - 2; at >= 0; at--) {
        const shorter = shortest.toSpliced(at, 1)
        const still = await fault(shorter)
        if (still?.law !== broken.law) continue
        broken = still
        shortest = shorter
      }
      throw new Error(`Life ${i + 1} of seed ${seed} breaks a law.\n${broken.message}`)
    }
    const never = [...this.untried].flatMap(([name, times]) => (times > MOST_TRIED ? name : []))
    if (never.length) throw new Error(`No life could do this: ${never.join(', ')}`)
  }

  private async live(life: Life, plan: Plan): Promise<void> {
    for (const area of this.areas) await area.begin?.(life)
    const done: string[] = []
    const broken = (law: string, reached: number, ...told: string[]) => new BrokenLaw(law, reached, told, done)
    for (const [i, { name, taken, given }] of plan.entries()) {
      const { keeps } = taken
      this.untried.set(name, (this.untried.get(name) ?? 0) + 1)
      const period = { from: FIRST_DAY, to: keeps === 'past' ? new Date(life.day(0).getTime() - 1) : LAST_DAY }
      const before = keeps && (await this.tell(life, keeps, period))
      const today = new Date().toLocaleDateString('cs')
      try {
        const told = await taken.take(life, given)
        if (!told) continue
        done.push(`${today} ${name}: ${told}`)
        this.untried.set(name, -Infinity)
      } catch (failure) {
        const { message, stack = message } = failure as Error
        // what was refused in the midst of a step may have left its first half, as it would for people
        done.push(`${today} ${name} is refused: ${message}`)
        if (!isRefusal(failure)) throw broken(`"${name}" fails`, i + 1, JSON.stringify(given), ...stack.split('\n'))
        continue
      }
      if (!before) continue
      const after = await this.tell(life, keeps, period)
      const changed = [...before].flatMap(([figure, was]) => differences(was, after.get(figure), figure, []))
      if (changed.length)
        throw broken(`"${name}" keeps ${typeof keeps === 'string' ? keeps : 'its figures'}`, i + 1, ...changed)
    }
    for (const [law, holds] of this.laws)
      try {
        await holds(life)
      } catch (failure) {
        throw broken(law, plan.length, (failure as Error).message)
      }
  }

  private async tell(life: Life, keeps: Kept, period: Period): Promise<Figures> {
    const figures: Figures = new Map()
    for (const [name, figure] of this.figures)
      if (typeof keeps === 'string' || keeps.includes(name))
        figures.set(name, JSON.parse(JSON.stringify((await figure(life, period)) ?? null, plain)))
    return figures
  }
}
