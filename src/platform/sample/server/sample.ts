import { collection } from '../../documents/collection.ts'
import { unseal } from '../../documents/server/secrets.ts'
import { Context, within } from '../../link/server/context.ts'
import { date, record, text } from '../../schema/schema.ts'

interface Sample {
  area: string
  /** Areas whose records this one's stand on. */
  after: readonly string[]
  fill: () => void | Promise<void>
}

const samples: Sample[] = []

/** An area's share of the sample farm. It is filled once in each data folder, also in one that is older than the area. */
export function sample(area: string, after: readonly string[], fill: Sample['fill']): void {
  samples.push({ area, after, fill })
}

const Filled = collection(
  'SampleFarm',
  record({
    _id: text().optional(),
    filled: date(),
    user_id: text().optional(),
    email: text().optional(),
    password: text().secret().optional(),
  }),
)

/**
 * The people of the sample farm: its owner, a storekeeper who may only see the warehouses, a driver who sees only his
 * own work, and a neighbour, who has a farm of his own and must never see any of this one.
 */
export type SamplePerson = 'farmer' | 'storekeeper' | 'driver' | 'neighbour'

export function rememberPerson(person: SamplePerson, userId: string): void {
  Filled.insert({ _id: person, filled: new Date(), user_id: userId })
}

/** For `asUser`: an area's records belong to whoever would have written them. */
export function samplePerson(person: SamplePerson): string {
  return Filled.findOne(person)!.user_id!
}

const PEOPLE: readonly SamplePerson[] = ['farmer', 'storekeeper', 'driver', 'neighbour']
/** Their ids, as far as they are there. */
export const samplePeople = (): string[] => PEOPLE.flatMap(person => Filled.findOne(person)?.user_id ?? [])

/** The sign-in that the start prints; its password was made when the farm was filled. */
export function rememberSignIn(email: string, password: string): void {
  Filled.insert({ _id: 'sign-in', filled: new Date(), email, password })
}

export function sampleSignIn(): { email: string; password: string } | undefined {
  const found = Filled.findOne('sign-in')
  return found?.email && found.password ? { email: found.email, password: unseal(found.password) } : undefined
}

export async function fillSampleFarm(): Promise<void> {
  const waiting = new Map(samples.map(each => [each.area, each]))
  const fill = async (area: string): Promise<void> => {
    const each = waiting.get(area)
    if (!each) return
    waiting.delete(area)
    for (const earlier of each.after) await fill(earlier)
    if (Filled.findOne(area)) return
    await within(new Context(() => undefined), async () => each.fill())
    Filled.insert({ _id: area, filled: new Date() })
  }
  for (const { area } of samples) await fill(area)
}
