import { Companies } from '../../../accounts/data/companies.ts'
import { findUser } from '../../../platform/data.ts'
import { door, inTurns, mayAddDevice, type Told, whenFree } from '../../../platform/server.ts'
import { TrackerDevices } from '../../data/trackerDevices.ts'
import { TrackersAssignments } from '../../data/trackersAssignments.ts'
import { receive } from './receive.ts'
import { speedOf } from './speeds.ts'
import { unitCalled } from './spelling.ts'
import { type Heard, inJson, inParameters } from './told.ts'

/** Until when a farm's unit needn't be looked up again: a thousand of them report each second. */
const held = new Map<string, number>()
const MINUTE = 60_000
for (const hooks of [
  TrackersAssignments.after.insert,
  TrackersAssignments.after.update,
  TrackersAssignments.after.remove,
])
  hooks.push(() => held.clear())

type Refusal = readonly [status: number, reason: string]
const STRANGE: Refusal = [409, 'machines.tracker.notAssigned']
/** It keeps what it has to tell. */
const TOMORROW: Refusal = [429, 'common.tooManyTries']

/** Nothing for a unit of the farm. One that nobody knows is the farm's from now on; nobody takes over another's. */
function refusalOf(farm: string, unit: string): Refusal | undefined {
  const [pair, now] = [`${farm} ${unit}`, Date.now()]
  if ((held.get(pair) ?? 0) > now) return undefined
  const assigned = TrackersAssignments.find({ tracker_id: unit }).fetch()
  const isTheirs = assigned.some(
    ({ owner_id, from, to }) => +from <= now && (!to || +to >= now) && findUser(owner_id)?.companyId === farm,
  )
  if (!isTheirs) {
    const owner_id = Companies.findOne(farm)?.user_id
    if (!owner_id || assigned.length || TrackerDevices.findOne({ tracker_id: unit })) return STRANGE
    if (!mayAddDevice(farm, 'unit')) return TOMORROW
    // what it could not send before belongs to the farm too
    TrackersAssignments.insert({ tracker_id: unit, owner_id, from: new Date(0) })
  }
  held.set(pair, now + MINUTE)
  return undefined
}

interface Answer {
  taken: number
  refused: string[]
  error?: number
  reason?: string
}

/** Of what was refused: an answer may be many times as long as the message. */
const MOST_NAMED = 1000

const tooLong: Answer = { taken: 0, refused: ['length'], error: 413, reason: 'common.fileTooLarge' }

async function take(farm: string, { id, report, speed, refused }: Heard): Promise<[status: number, answer: Answer]> {
  const unit = id && unitCalled(farm, id)
  if (!unit) return [400, { taken: 0, refused, error: 400, reason: 'common.badArguments' }]
  const [status, reason] = refusalOf(farm, unit) ?? []
  if (status) return [status, { taken: 0, refused: ['id'], error: status, reason }]
  if (report) await receive({ unit, ...report, speed: speedOf(unit, report, speed) })
  return [200, { taken: report ? 1 : 0, refused }]
}

door('GET', '/api/positions', async (farm, { query }, reply) => {
  const [status, answer] = await take(farm, inParameters(query))
  // what came within a second is stored at once, and a thousand answers in a row would hold up everybody
  await whenFree()
  return reply.code(status).send(answer)
})

door('POST', '/api/positions', async (farm, { query, messages }, reply) => {
  const taken: ReturnType<typeof take>[] = []
  // an address may name thousands of values: they stand behind each message's own, and are not copied for it
  const beside = (told: Told) => Object.assign(Object.create(query) as object, told)
  // some phones send all at once that they have kept
  for await (const message of inTurns(messages)) {
    const told = Object(message) as Told
    if (message === undefined) taken.push(Promise.resolve([413, tooLong]))
    else taken.push(take(farm, told.location instanceof Object ? inJson(told, query) : inParameters(beside(told))))
  }
  const answers = await Promise.all(taken)
  await whenFree()
  // sent again, these would be as long or as nameless, and all others would come with them each time
  const isLost = ([code]: (typeof answers)[number]) => code === 400 || code === 413
  const others = answers.filter(each => !isLost(each))
  const [status, fault] = (others.length ? others : answers).find(([code]) => code !== 200) ?? [200]
  const count = answers.reduce((sum, [, answer]) => sum + answer.taken, 0)
  const refused = answers.flatMap(answer => answer[1].refused).slice(0, MOST_NAMED)
  return reply.code(status).send({ ...fault, taken: count, refused })
})
