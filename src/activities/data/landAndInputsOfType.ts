import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { typeOfWork } from './typesOfWork.ts'

interface LandAndInputs<Area, Input> {
  land_areas?: Area[] | undefined
  inputs?: Input[] | undefined
}
interface Turned<Area, Input> extends LandAndInputs<Area, Input> {
  activity_type?: string | null | undefined
  /** By type, the fields and inputs that the next type had no place for; the latest stand last. */
  left_behind?: Record<string, LandAndInputs<Area, Input> | undefined> | undefined
}
interface OfType<Area, Input> extends LandAndInputs<Area, Input> {
  type: string
}

const isOfAnimals = (code: string) => typeOfWork(code).work === 'livestock'

/**
 * The fields and inputs that a work has once it is of another type. A stall lies on no field and takes no spray: what the
 * new type has no place for waits for one that has. Whoever looks for the right type may pass several wrong ones. A form
 * that has shown what comes back sends it itself.
 */
export function turnedInto<Area extends { covered_area?: number | string | null | undefined }, Input>(
  { activity_type, land_areas, inputs, left_behind }: Turned<Area, Input>,
  code: string,
  isBack = true,
) {
  const former: OfType<Area, Input> = { type: activity_type ?? '', land_areas, inputs }
  const waiting = Object.entries(left_behind ?? {}).map(([type, left]) => ({ type, ...left }))
  const landFits = () => typeOfWork(code).onFields
  const inputsFit = (type: string) => isOfAnimals(type) === isOfAnimals(code)
  const land = turned(former, waiting, landFits, left => left.land_areas)
  const used = turned(former, waiting, inputsFit, left => left.inputs)

  const areas = (isBack && land.back?.land_areas) || land.kept
  // what has come back, or was shown by a form, waits no more
  const others = waiting
    .filter(({ type }) => type !== code && type !== former.type)
    .map(left => ({
      type: left.type,
      land_areas: left === land.back ? undefined : left.land_areas,
      inputs: left === used.back ? undefined : left.inputs,
    }))
  return {
    land_areas: areas,
    ...(areas !== land_areas && { covered_area: areas && computeActivityCompleteArea({ land_areas: areas }) }),
    inputs: (isBack && used.back?.inputs) || used.kept,
    left_behind: byType([...others, { type: former.type, land_areas: land.lost, inputs: used.lost }]),
  }
}

/** What a work keeps and loses of its fields, or of its inputs, and the latest type whose own come back to it. */
function turned<Left extends { type: string }, Row>(
  former: Left,
  waiting: readonly Left[],
  fit: (type: string) => boolean,
  rowsOf: (left: Left) => Row[] | undefined,
) {
  const [kept, lost] = fit(former.type) ? [rowsOf(former), undefined] : [undefined, rowsOf(former)]
  const back = waiting.filter(left => rowsOf(left)?.length && fit(left.type)).at(-1)
  return { kept, lost, back: kept?.length ? undefined : back }
}

function byType<Area, Input>(all: readonly OfType<Area, Input>[]) {
  const filled = all.map(({ type, land_areas, inputs }): [string, LandAndInputs<Area, Input>] => [
    type,
    { ...(land_areas?.length && { land_areas }), ...(inputs?.length && { inputs }) },
  ])
  return Object.fromEntries(filled.filter(([, left]) => left.land_areas ?? left.inputs))
}
