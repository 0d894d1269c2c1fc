import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { typeOfWork } from './typesOfWork.ts'

interface Turned<Area, Input> {
  activity_type?: string | null | undefined
  land_areas?: Area[] | undefined
  inputs?: Input[] | undefined
  /** By type, the fields and inputs that the next type had no place for. */
  left_behind?:
    Record<string, { land_areas?: Area[] | undefined; inputs?: Input[] | undefined } | undefined> | undefined
}

const isOfAnimals = (code: string | null | undefined) => typeOfWork(code).work === 'livestock'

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
  const { onFields } = typeOfWork(code)
  const keepsInputs = isOfAnimals(activity_type) === isOfAnimals(code)
  const kept = {
    land_areas: onFields ? land_areas : undefined,
    inputs: keepsInputs ? inputs : undefined,
  }
  const lost = {
    ...(!onFields && land_areas?.length && { land_areas }),
    ...(!keepsInputs && inputs?.length && { inputs }),
  }
  // the latest stands last
  const waiting = Object.entries(left_behind ?? {}).reverse()
  const landOf = onFields && !kept.land_areas?.length && waiting.find(([, rows]) => rows?.land_areas?.length)
  const inputsOf =
    !kept.inputs?.length &&
    waiting.find(([type, rows]) => rows?.inputs?.length && isOfAnimals(type) === isOfAnimals(code))
  const areas = (isBack && landOf && landOf[1]?.land_areas) || kept.land_areas
  // what has come back, or was shown by a form, waits no more
  const others = Object.fromEntries(
    waiting
      .filter(([type]) => type !== code && type !== activity_type)
      .map(([type, rows]): [string, typeof rows] => {
        const left = {
          ...(rows?.land_areas?.length && type !== (landOf && landOf[0]) && { land_areas: rows.land_areas }),
          ...(rows?.inputs?.length && type !== (inputsOf && inputsOf[0]) && { inputs: rows.inputs }),
        }
        return [type, left]
      })
      .filter(([, rows]) => Object.keys(rows ?? {}).length)
      .reverse(),
  )
  return {
    land_areas: areas,
    ...(areas !== land_areas && { covered_area: areas && computeActivityCompleteArea({ land_areas: areas }) }),
    inputs: (isBack && inputsOf && inputsOf[1]?.inputs) || kept.inputs,
    left_behind: Object.keys(lost).length ? { ...others, [activity_type ?? '']: lost } : others,
  }
}
