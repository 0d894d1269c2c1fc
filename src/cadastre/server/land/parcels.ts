import { orProj4 } from '../../../core/data/geometry/index.ts'
import { addDays } from '../../../core/data/dates.ts'
import { collection, date, Failure, record, text } from '../../../platform/data.ts'
import { inTurns, service, transact } from '../../../platform/server.ts'
import { type Bounds, boundsOf } from '../../data/mapSquares.ts'
import { areaCode, parcelCode } from '../../data/parcelCode.ts'
import { cuzkIdOf, type Plat, Plats, SamplePlats } from '../../data/plats.ts'
import { mapService } from './mapService.ts'

export interface ParcelNumber {
  plat_code: string
  cadastral_area_code: string
}

/** The parcels that a farm sees. Those that are asked for are fetched first, where they aren't here yet. */
export interface Parcels {
  plats: typeof Plats
  /** Those around some land. */
  near(lands: readonly Bounds[], atOnce?: boolean): Promise<void>
  numbered(numbers: readonly ParcelNumber[]): Promise<void>
  known(ids: readonly string[]): Promise<void>
}

/** Land is fetched by squares of the national grid, so that neighbours share them. */
const SIDE = 1000
/** Days until a square is fetched anew. */
const KEPT = 30
export const FetchedSquares = collection(
  'Orvana.Cuzk.FetchedSquares',
  record({ _id: text().optional(), fetched: date() }),
)

/** How often parcels have come: whoever remembers what lies under a field begins anew. */
export let arrivals = 0

function store(plats: readonly Plat[]): void {
  arrivals++
  Plats.remove({ _id: { $in: plats.map(({ _id }) => _id) } })
  for (const plat of plats) Plats.insert(plat)
}

const cornersOf = ({ west, south, east, north }: Bounds) => [
  [west, south],
  [west, north],
  [east, south],
  [east, north],
]

function* squaresOf(bounds: Bounds): Generator<string> {
  const corners = cornersOf(bounds).map(([lng = 0, lat = 0]) => orProj4.wgs84ToNational(lng, lat))
  const steps = (axis: 0 | 1) => {
    const values = corners.map(corner => Math.floor(corner[axis] / SIDE))
    return [Math.min(...values), Math.max(...values)] as const
  }
  const [[left, right], [bottom, top]] = [steps(0), steps(1)]
  for (let x = left; x <= right; x++) for (let y = bottom; y <= top; y++) yield `${x},${y}`
}

const fetching = new Map<string, Promise<void>>()

/** Several who look at the same land wait for one answer. */
function fetchSquare(square: string): Promise<void> {
  const known = fetching.get(square)
  if (known) return known
  const fetched = fetchAnew(square).finally(() => fetching.delete(square))
  fetching.set(square, fetched)
  return fetched
}

async function fetchAnew(square: string): Promise<void> {
  const [west = 0, south = 0] = square.split(',').map(step => Number(step) * SIDE)
  const found = await mapService.within(west, south, SIDE)
  transact(() => {
    endOthers(found, west, south)
    store(found)
    FetchedSquares.update({ _id: square }, { $set: { fetched: new Date() } }, { upsert: true })
  })
}

/** Parcels are divided and joined: whatever had a corner in the square and isn't told any more has ended. */
function endOthers(found: readonly Plat[], west: number, south: number): void {
  const ids = new Set(found.map(({ _id }) => _id))
  const places = [0, SIDE].flatMap(x =>
    [0, SIDE].map(y => {
      const { lat, lng } = orProj4.jstskToWgs84(south + y, west + x)
      return [lng, lat]
    }),
  )
  const around = boundsOf({ type: 'Polygon', coordinates: [places] })
  const isInside = ([lng = 0, lat = 0]: readonly number[]) => {
    const [x, y] = orProj4.wgs84ToNational(lng, lat)
    return x > west + 1 && x < west + SIDE - 1 && y > south + 1 && y < south + SIDE - 1
  }
  const ended = Plats.inBounds(around).filter(
    ({ _id, polygon }) => !ids.has(_id) && polygon.coordinates[0]!.some(isInside),
  )
  if (ended.length)
    Plats.update({ _id: { $in: ended.map(({ _id }) => _id) } }, { $set: { valid_to: new Date() } }, { multi: true })
}

/** More is asked for by nobody who looks at a map. */
const MOST_SQUARES = 1000
/** Milliseconds that somebody waits. */
export const patience = {
  /** For land that isn't here yet. */
  unknown: 25_000,
  /** For news of land that is here. */
  known: 3000,
  /** For either, where what is here is wanted at once. */
  atOnce: 300,
}
/** Why land that was asked for isn't here, though the office may still send it. */
export const ON_ITS_WAY = 'cadastre.land.onItsWay'

/** Whoever waited long enough goes on, or is told the failure. The work itself goes on for whoever asks next. */
async function within(milliseconds: number, work: Promise<unknown>, failure?: Failure): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const end = new Promise<void>((resolve, reject) => {
    timer = setTimeout(() => (failure ? reject(failure) : resolve()), milliseconds)
  })
  await Promise.race([work, end]).finally(() => clearTimeout(timer))
}

/** Keeps what the office tells, also later. Its silence about some parcels hides no others. */
async function complete(questions: readonly Promise<Plat[]>[], known: number): Promise<void> {
  let here = known
  const kept = questions.map(async question => {
    const found = await question
    if (found.length) transact(() => store(found))
    here += found.length
  })
  await within(patience.unknown, Promise.allSettled(kept))
  if (!here) await within(0, Promise.all(kept), new Failure(503, ON_ITS_WAY))
}

const realParcels: Parcels = {
  plats: Plats,
  async near(lands, atOnce) {
    const around = new Set<string>()
    // counted on the way: between the parts of one field may lie the whole country
    for await (const land of inTurns(lands))
      for (const square of squaresOf(land))
        if (around.add(square).size > MOST_SQUARES) throw new Failure(400, 'cadastre.viewTooLarge')
    const squares = [...around]
    const times = new Map(FetchedSquares.find({ _id: { $in: squares } }).map(({ _id, fetched }) => [_id, fetched]))
    const stale = squares.filter(square => !(times.get(square)! > addDays(new Date(), -KEPT)))
    if (!stale.length) return
    const old = stale.filter(square => times.has(square))
    const unknown = stale.filter(square => !times.has(square))
    const onItsWay = new Failure(503, ON_ITS_WAY)
    await Promise.all([
      // what was fetched a month ago serves as long as the office is silent
      old.length && within(atOnce ? patience.atOnce : patience.known, Promise.allSettled(old.map(fetchSquare))),
      unknown.length &&
        within(atOnce ? patience.atOnce : patience.unknown, Promise.all(unknown.map(fetchSquare)), onItsWay),
    ])
  },
  async numbered(numbers) {
    const missing = new Map<string, Set<string>>()
    let here = 0
    for (const number of numbers) {
      const [area, code] = [areaCode(number.cadastral_area_code), parcelCode(number.plat_code)]
      if (Plats.findByCode(code, area)) here++
      else missing.set(area, (missing.get(area) ?? new Set()).add(code))
    }
    const questions = [...missing].map(([area, codes]) => mapService.byCodes(area, [...codes]))
    await complete(questions, here)
  },
  async known(ids) {
    const here = new Set(Plats.find({ _id: { $in: [...ids] } }, { fields: { _id: 1 } }).map(({ _id }) => _id))
    const missing = ids.filter(id => !here.has(id))
    if (missing.length) await complete([mapService.byIds(missing.map(cuzkIdOf))], here.size)
  },
}

/** All of the invented village is here from the beginning. */
const sampleParcels: Parcels = {
  plats: SamplePlats,
  near: () => Promise.resolve(),
  numbered: () => Promise.resolve(),
  known: () => Promise.resolve(),
}

export const theParcels = service<Parcels>('cadastreMap', {
  title: 'cadastre.services.map',
  real: () => realParcels,
  sample: sampleParcels,
  lacks: () => undefined,
})

export async function findPlat(_id: string): Promise<Plat | undefined> {
  const parcels = theParcels()
  await parcels.known([_id])
  return parcels.plats.findById(_id)
}
