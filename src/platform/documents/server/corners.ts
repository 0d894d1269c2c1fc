import { Failure } from '../../methods/failure.ts'
import { cornersOf, type Shape } from '../../schema/geometry.ts'
import { record, text, whole } from '../../schema/schema.ts'
import { type AnyCollection, collection, valuesAt } from '../collection.ts'
import type { Document } from '../types.ts'

/**
 * Corners that all outlines of one farm may have in a collection: whoever reads them keeps others waiting. The largest farms
 * have some 2,000 fields with a few hundred each.
 */
const MOST = 1_200_000
/** A record with a small outline has to be read as well. */
const LEAST = 50

/** How many there were by collection and farm when they were last added up, and since: for each outline it takes too long. */
const CornersKept = collection(
  'CornersKept',
  record({ _id: text().optional(), corners: whole(), day: text().optional() }),
)

/** Past land must not use up the room for that of today: what is deleted or has ended doesn't count. */
function weightOf({ archived, ...document }: Document, outlines: readonly string[]): number {
  const end = document.valid_to
  if (archived || (end instanceof Date && end.getTime() < Date.now())) return 0
  const shapes = outlines.flatMap(outline => valuesAt(document, outline)) as (Shape | null | undefined)[]
  const corners = shapes.reduce((sum, shape) => sum + cornersOf(shape), 0)
  return corners && Math.max(LEAST, corners)
}

type Changed = readonly (readonly [farm: string, corners: number])[]

/** How many corners more or less farms have by a change. What all farms share is nobody's. */
export function changedCorners(
  outlines: readonly string[],
  document: Document | undefined,
  before: Document | undefined,
): Changed {
  const changed = new Map<string, number>()
  function count(each: Document | undefined, sign: 1 | -1): void {
    const farm = (each?.company_id ?? each?.user_id) as string | undefined
    if (each && farm) changed.set(farm, (changed.get(farm) ?? 0) + sign * weightOf(each, outlines))
  }
  count(before, -1)
  count(document, 1)
  return [...changed].filter(([, corners]) => corners)
}

export function mustHaveRoom(of: AnyCollection, outlines: readonly string[], changed: Changed): void {
  const isFull = ([farm, corners]: Changed[number]) => corners > 0 && cornersOfFarm(of, outlines, farm) + corners > MOST
  for (const one of changed.filter(isFull)) {
    // land that has ended since makes room
    const _id = keptFor(of, one[0])
    if (CornersKept.findOne(_id)?.day !== today()) CornersKept.remove(_id)
    if (isFull(one)) throw new Failure(413, 'common.outline.tooManyTogether')
  }
}

const today = () => new Date().toISOString().slice(0, 10)
const keptFor = (of: AnyCollection, farm: string) => `${of.name}:${farm}`

function cornersOfFarm(of: AnyCollection, outlines: readonly string[], farm: string): number {
  const _id = keptFor(of, farm)
  const known = CornersKept.findOne(_id)
  if (known) return known.corners
  const theirs = of.find({ $or: [{ company_id: farm }, { user_id: farm, company_id: null }] }).frozen()
  const corners = theirs.reduce((sum, document) => sum + weightOf(document, outlines), 0)
  CornersKept.insert({ _id, corners, day: today() })
  return corners
}

/** To be called once the change is written. */
export function countCorners(of: AnyCollection, changed: Changed): void {
  for (const [farm, corners] of changed) CornersKept.update(keptFor(of, farm), { $inc: { corners } })
}
