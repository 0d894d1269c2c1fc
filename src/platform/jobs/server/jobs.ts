import { Cron } from 'croner'
import { callersPlace } from '../../accounts/server/throttle.ts'
import { collection } from '../../documents/collection.ts'
import { settled } from '../../documents/server/engine.ts'
import { asUser } from '../../link/server/context.ts'
import { restOwed } from '../../link/server/debts.ts'
import { type Places, turn } from '../../link/server/turns.ts'
import type { Failure } from '../../methods/failure.ts'
import { currentCaller } from '../../rights/caller.ts'
import { date, free, record, text, whole } from '../../schema/schema.ts'

/** Work that goes on after its caller has left, and after a restart. */
const Jobs = collection(
  'Jobs',
  record({
    _id: text().optional(),
    name: text(),
    given: free(Infinity),
    user_id: text().optional(),
    /** Where its caller was: his work has its turns with all that comes from there. */
    place: text().optional(),
    state: text().allowed(['waiting', 'running', 'done', 'failed', 'stopped']),
    /** Times that it was begun, or went on, from where it has come to, since the server was stopped. */
    tries: whole(),
    created: date(),
    ended: date().optional(),
    /** What the job knows of its progress, so that it goes on from there. */
    reached: free(Infinity).optional(),
    failure: text().optional(),
  }),
  { indexes: ['name,state', 'state'] },
)

export interface Running<Reached extends object> {
  readonly id: string
  /** Where an earlier run, ended by a restart, had come to. */
  readonly reached: Reached | undefined
  /** Keeps how far the work has come. */
  reach(reached: Reached): void
  /** Somebody has asked the job to stop. */
  stopped(): boolean
}

type Body<Given extends object, Reached extends object> = (given: Given, running: Running<Reached>) => Promise<void>
interface Bounds<Given, Reached> {
  /** The server may end this often while the job comes no further; one more time, and it isn't begun again. */
  mostEnds: number
  /** Where it waits for its turn. Taken within the job, the wait would count as a try. */
  places?: Places
  /** Tells whoever waits for the job. */
  givenUp?(given: Given, reached: Reached | undefined): void
}
/** A server ends now and then by itself, but not always amid the same job. */
const USUAL: Bounds<never, never> = { mostEnds: 2 }
const kinds = new Map<string, { body: Body<never, never>; bounds: Bounds<never, never> }>()
const timetable: { when: string; run: () => unknown }[] = []
let clocks: Cron[] = []
let open = false

export interface Job<Given extends object> {
  /** Starts once the calling method's writes stand, on behalf of its caller. */
  start(given: Given): string
  stop(id: string): void
  unfinished(): { id: string; given: Given }[]
}

export function job<Given extends object, Reached extends object = Record<string, unknown>>(
  name: string,
  body: Body<Given, Reached>,
  bounds: Partial<Bounds<Given, Reached>> = {},
): Job<Given> {
  kinds.set(name, { body, bounds: { ...USUAL, ...bounds } })
  const unfinished = { name, state: { $in: ['waiting', 'running'] } }
  return {
    start(given) {
      const userId = currentCaller().userId
      const id = Jobs.insert({
        name,
        given: given as Record<string, unknown>,
        ...(userId && { user_id: userId }),
        place: callersPlace(),
        state: 'waiting',
        tries: 0,
        created: new Date(),
      })
      settled(() => setImmediate(() => begin(id)))
      return id
    },
    stop: id => void Jobs.update({ _id: id, ...unfinished }, { $set: { state: 'stopped', ended: new Date() } }),
    unfinished: () => Jobs.find(unfinished).map(found => ({ id: found._id, given: found.given as Given })),
  }
}

/** Somebody may have filled the memory for a while, which is no fault of the job. */
const isMemoryFull = (error: unknown) => (error as Partial<Failure> | undefined)?.reason === 'common.tooManyRecords'
const MOST_TRIES = 10

const begin = (id: string): void => void run(id).catch(console.error)

async function run(id: string): Promise<void> {
  const found = Jobs.findOne(id)
  if (!found) return
  const rest = asUser(found.user_id, restOwed, found.place)
  if (rest) return void setTimeout(() => begin(id), rest).unref()
  const places = kinds.get(found.name)?.bounds.places
  if (places) await asUser(found.user_id, () => places.take(() => runNow(id)), found.place)
  else await runNow(id)
}

async function runNow(id: string): Promise<void> {
  const found = Jobs.findOne({ _id: id, state: 'waiting' })
  const body = found && kinds.get(found.name)?.body
  if (!body || !open) return
  Jobs.update(id, { $set: { state: 'running' }, $inc: { tries: 1 } })
  const running: Running<never> = {
    id,
    reached: found.reached as never,
    reach: reached => void Jobs.update(id, { $set: { reached, tries: 1 } }),
    stopped: () => !open || Jobs.findOne(id)?.state !== 'running',
  }
  let failure: string | undefined
  try {
    await asUser(found.user_id, () => body(found.given as never, running), found.place)
  } catch (error) {
    if (isMemoryFull(error) && found.tries < MOST_TRIES) {
      Jobs.update({ _id: id, state: 'running' }, { $set: { state: 'waiting' } })
      setTimeout(() => begin(id), 60_000).unref()
      return
    }
    console.error(`The job ${found.name} failed:`, error)
    failure = String((error as Error).message ?? error)
  }
  if (!open) return // it goes on after the restart
  Jobs.update(
    { _id: id, state: 'running' },
    { $set: { state: failure === undefined ? 'done' : 'failed', ended: new Date(), ...(failure && { failure }) } },
  )
}

const conversions: (() => void)[] = []
/** Runs once before any other work of the start: for what an earlier version has stored another way. */
export function convertFirst(work: () => void): void {
  conversions.push(work)
}

const first: (() => unknown)[] = []

/** Runs once, when the server starts to serve. */
export function atStart(work: () => unknown): void {
  first.push(work)
}

/** Runs at the times that a cron pattern names, in Prague time. */
export function schedule(when: string, work: () => unknown): void {
  timetable.push({ when, run: work })
}

export function startJobs(): void {
  open = true
  for (const work of conversions)
    try {
      asUser(undefined, work)
    } catch (error) {
      console.error(error)
    }
  for (const work of first)
    void turn()
      .then(() => asUser(undefined, work))
      .catch(console.error)
  clocks = timetable.map(
    ({ when, run: work }) =>
      new Cron(when, { timezone: 'Europe/Prague', protect: true, catch: console.error }, async () => {
        await asUser(undefined, work)
      }),
  )
  const month = new Date(Date.now() - 30 * 86_400_000)
  Jobs.remove({ state: { $in: ['done', 'failed', 'stopped'] }, created: { $lt: month } })
  const unfinished = Jobs.find({ state: { $in: ['waiting', 'running'] } }).fetch()
  for (const { _id, name, state, tries, given, reached } of unfinished) {
    const { mostEnds, givenUp } = kinds.get(name)?.bounds ?? USUAL
    // one that only waited, as for memory, has not ended the server
    if (state === 'waiting' || tries <= mostEnds) {
      Jobs.update(_id, { $set: { state: 'waiting' } })
      begin(_id)
    } else {
      Jobs.update(_id, { $set: { state: 'failed', ended: new Date(), failure: 'The server ended amid it' } })
      givenUp?.(given as never, reached as never)
    }
  }
}

export function stopJobs(): void {
  open = false
  Jobs.update({ state: 'running' }, { $set: { state: 'waiting', tries: 0 } }, { multi: true })
  clocks.forEach(clock => clock.stop())
}
