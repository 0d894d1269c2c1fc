import { addDays, startOfDay } from '../../core/data/dates.ts'
import { formatHectares } from '../../core/data/formatting.ts'
import { difference } from '../../core/data/geometry/clip.ts'
import { oturf, partsOf, Tangled } from '../../core/data/geometry/index.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'
import { Failure, owned, ownedWhere, same, type Selector, t } from '../../platform/data.ts'
import { type Field, Fields } from './fieldRecords.ts'
import { borneOut, storedHectares } from './outlineCheck.ts'
import { type BoxedLand, boxed, meet, sharedLand } from './sharedLand.ts'
import { alive, landDuring, overlapping } from './validity.ts'

// Whether land would count twice in a farm: one answer for what is drawn, edited and imported.

/** A field of the farm on which another outline lies. */
export interface LandBelow {
  name: string | undefined
  /** That would count twice. */
  hectares: number
}

/** An outline with the hectares that are told of it, which may be fewer than it holds. */
export interface MeasuredLand {
  polygon: Land
  /** Without them the outline has all its hectares. */
  size?: number | null | undefined
}

/** Neighbours that were drawn by hand overlap in places: nobody is told of less. */
const LEAST_OVERLAP_HA = 0.05
/** The same as a share of the land that is asked about, for fields that are hardly larger than that. */
const LEAST_OVERLAP_SHARE = 0.1
/** Less would be shown as 0,00 ha. */
const LEAST_SHOWN_HA = 0.005
/** Hands and registers differ along a common border, however long it is: a strip of this width is no land of its own. */
const BORDER_METRES = 2
/** Fields that one sentence can name. */
const MOST_NAMED = 5

/** Fields that were made in the list of a block all have its outline, and each only some of its hectares. */
function unusedIn(measured: number, size: MeasuredLand['size']): number {
  const unused = measured - (size ?? measured)
  return unused > measured * borneOut ? unused : 0
}

/** Metres. */
export function widthOfStrip(strip: Land): number {
  const around = oturf.length({ type: 'Feature', properties: {}, geometry: strip }, { units: 'meters' })
  return (storedHectares(strip) * 10_000 * 2) / around
}

/** What of the land no other field has. Fields that share the outline of their block leave it to whoever draws it. */
export function freeLand(land: Land, others: readonly MeasuredLand[]): Land | undefined {
  const asked = boxed(land)
  const taken = others.filter(
    ({ polygon, size }) => sharedLand(boxed(polygon), asked) && !unusedIn(storedHectares(polygon), size),
  )
  return taken.length ? withoutThreads(difference(land, ...taken.map(({ polygon }) => polygon))) : land
}

/** Also those that hang on real land: they run along all borders that two have in common. */
function withoutThreads(land: Land): Land | undefined {
  const metres = { units: 'meters' } as const
  const core = oturf.buffer(land, -BORDER_METRES / 2, metres)
  return core ? oturf.intersect(land, oturf.buffer(core, BORDER_METRES, metres))?.geometry : undefined
}

/**
 * The fields since a day, each piece of land once: what was divided or joined meanwhile is there by what it became. A field of
 * which only a part is left had the rest until then.
 */
export function landSince(since: Date): Selector {
  const sized = { fields: { previous_field_id: 1, size: 1 } } as const
  const left = new Map<string, number>()
  for (const { previous_field_id: id = '', size = 0 } of Fields.find(
    ownedWhere({ ...alive, previous_field_id: { $ne: null } }),
    sized,
  ).frozen())
    left.set(id, (left.get(id) ?? 0) + size)
  const former = Fields.find(owned([...left.keys()]), sized).frozen()
  const passedOn = former.filter(({ _id, size = 0 }) => left.get(_id)! >= size * (1 - borneOut))
  const joined = Fields.find(ownedWhere({ joined_into: { $ne: null } }), { fields: { joined_into: 1 } }).frozen()
  const joints = { ...owned(joined.map(({ joined_into = '' }) => joined_into)), ...alive }
  return {
    $and: [landDuring(since, new Date())],
    joined_into: { $nin: Fields.find(joints, { fields: { _id: 1 } }).map(({ _id }) => _id) },
    _id: { $nin: passedOn.map(({ _id }) => _id) },
  }
}

interface Place extends BoxedLand {
  name: string | undefined
  /** Of all fields with this very outline. */
  size: number
}

/** A field, and its hectares that would count a second time. */
type Twice = [Place, number]

/** Hectares by which the land of a field, or of a soil block, has to be off before anybody is told. */
export const leastTold = (hectares: number): number =>
  Math.max(LEAST_SHOWN_HA, Math.min(LEAST_OVERLAP_HA, hectares * LEAST_OVERLAP_SHARE))

function worthTelling({ polygon }: MeasuredLand, found: readonly Twice[], then?: Map<Place, number>): LandBelow[] {
  const least = leastTold(storedHectares(polygon))
  return found
    .map(([place, hectares]) => ({ name: place.name, hectares: hectares - (then?.get(place) ?? 0) }))
    .filter(({ hectares }) => hectares >= least)
    .sort((one, other) => other.hectares - one.hectares)
}

function sharedWith(place: Place, asked: BoxedLand): Land | undefined {
  try {
    return sharedLand(place, asked)
  } catch (fault) {
    if (!(fault instanceof Tangled)) throw fault
    throw new Failure(501, t('fields.land.tangled', { field: place.name || t('fields.list.unnamed') }))
  }
}

/** A farm's land, to be asked again and again what another outline would count twice. */
export class KnownLand {
  private readonly places = new Map<string, Place[]>()

  add({ name, polygon, size }: { name?: string | undefined; polygon?: Land | undefined; size?: number | undefined }) {
    if (!polygon) return
    const land = boxed(polygon)
    const key = land.box.join()
    const alike = this.places.get(key) ?? []
    const hectares = size ?? storedHectares(polygon)
    const twin = alike.find(other => same(other.polygon, polygon))
    if (!twin) return void this.places.set(key, [...alike, { ...land, name, size: hectares }])
    twin.size += hectares
    twin.name = [twin.name, name].filter(Boolean).join(', ')
  }

  /**
   * The fields whose land the outline would count a second time, the largest part first. With the outline that it takes
   * the place of, only what is new counts: what lay on its neighbours before may stay.
   */
  under(land: MeasuredLand, before?: MeasuredLand): LandBelow[] {
    const then = before && new Map(this.countedTwice(before))
    return worthTelling(land, [...this.countedTwice(land)], then)
  }

  /** The same for whoever lets others have their turn between two fields. */
  async underInTurns(land: MeasuredLand, inTurns: <T>(all: Iterable<T>) => AsyncIterable<T>): Promise<LandBelow[]> {
    const found: Twice[] = []
    for await (const twice of inTurns(this.countedTwice(land))) found.push(twice)
    return worthTelling(land, found)
  }

  /** Corners of all fields with which the outline has to be compared. */
  cornersAround(polygon: Land): number {
    const rings = this.around(boxed(polygon)).flatMap(place => partsOf(place.polygon).flatMap(part => part.coordinates))
    return rings.reduce((sum, ring) => sum + ring.length, 0)
  }

  private around({ box }: BoxedLand): Place[] {
    return [...this.places.values()].flat().filter(place => meet(place.box, box))
  }

  private *countedTwice({ polygon, size }: MeasuredLand): Generator<Twice> {
    const asked = boxed(polygon)
    const unused = unusedIn(storedHectares(polygon), size)
    for (const place of this.around(asked)) {
      const shared = sharedWith(place, asked)
      const hectares = shared && widthOfStrip(shared) >= BORDER_METRES ? storedHectares(shared) : 0
      yield [place, Math.max(0, hectares - unused - unusedIn(storedHectares(place.polygon), place.size))]
    }
  }
}

/** Outlines that are read at once: of long ones a hundred hold up everybody else. */
const PAGE = 20

/** Fields one after another, so that others have their turn in between. No page looks into the fields of another. */
export function* eachField(asked: Selector, fields: Record<string, 1>): Generator<Field> {
  const ids = Fields.find(ownedWhere({}), { fields: { _id: 1 } }).map(({ _id }) => _id)
  for (let at = 0; at < ids.length; at += PAGE)
    yield* Fields.find({ $and: [asked], _id: { $in: ids.slice(at, at + PAGE) } }, { fields }).fetch()
}

/**
 * What of a soil block's land fields have that stand on another one, or on none: the registry may have divided or joined
 * blocks since, and its old ones may still be there.
 */
export function takenOnBlock(
  block: Land,
  own: ReadonlySet<string>,
  fields: readonly Readonly<Pick<Field, '_id' | 'name' | 'polygon' | 'size'>>[],
): LandBelow[] {
  const { box } = boxed(block)
  const there = fields.flatMap(({ polygon, ...field }) =>
    polygon && meet(boxed(polygon).box, box) ? [{ ...field, polygon }] : [],
  )
  const others = there.filter(({ _id }) => !own.has(_id))
  if (!others.length) return []
  try {
    const free = freeLand(
      block,
      there.filter(({ _id }) => own.has(_id)),
    )
    const land = new KnownLand()
    for (const field of others) land.add(field)
    return free ? land.under({ polygon: free }) : []
  } catch (fault) {
    // whoever looks at a block can't help it
    if (fault instanceof Tangled || fault instanceof Failure) return []
    throw fault
  }
}

interface WrittenField {
  field: string
  name: string
  hectares: number
}

/** Fields that somebody has written down with their hectares alone: nothing tells whether a new one has the same land. */
export async function fieldsWithoutOutline(
  inTurns: <T>(all: Iterable<T>) => AsyncIterable<T>,
): Promise<WrittenField[]> {
  // what ends today makes way for new land
  const tomorrow = startOfDay(addDays(new Date(), 1))
  const written = { ...alive, 'land_area.IDDPB': null, 'land_area.customer': { $ne: 1 }, ...overlapping(tomorrow) }
  const found: WrittenField[] = []
  for await (const field of inTurns(eachField(ownedWhere(written), { name: 1, size: 1, 'polygon.type': 1 }))) {
    const { _id, name = t('fields.list.unnamed'), size: hectares = 0, polygon } = field
    if (!polygon) found.push({ field: _id, name, hectares })
  }
  return found
}

/** "Za humny (1,25 ha), Klínek (0,30 ha)" */
export function namesOfLand(below: readonly LandBelow[]): string {
  const named = below
    .slice(0, MOST_NAMED)
    .map(({ name, hectares }) => `${name || t('fields.list.unnamed')} (${formatHectares(hectares)}\u00a0ha)`)
  return named.join(', ') + (below.length > MOST_NAMED ? t('fields.land.others') : '')
}
