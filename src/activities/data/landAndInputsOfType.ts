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

const filled = <Row>(rows: Row[] | undefined, others: Row[] | undefined) => (rows?.length ? rows : (others ?? rows))

/**
 * The fields and inputs that a work has once it is of another type. A stall lies on no field and takes no spray: what the
 * new type has no place for waits for the former one to come back.
 */
export function turnedInto<Area extends { covered_area?: number | string | null | undefined }, Input>(
  { activity_type, land_areas, inputs, left_behind }: Turned<Area, Input>,
  code: string,
) {
  const [former, next] = [typeOfWork(activity_type), typeOfWork(code)]
  const keepsInputs = (former.work === 'livestock') === (next.work === 'livestock')
  const back = left_behind?.[code]
  const areas = next.onFields ? filled(land_areas, back?.land_areas) : undefined
  const lost = {
    ...(!next.onFields && land_areas?.length && { land_areas }),
    ...(!keepsInputs && inputs?.length && { inputs }),
  }
  const { [code]: _, ...others } = left_behind ?? {}
  return {
    land_areas: areas,
    ...(areas !== land_areas && { covered_area: areas && computeActivityCompleteArea({ land_areas: areas }) }),
    inputs: filled(keepsInputs ? inputs : undefined, back?.inputs),
    left_behind: Object.keys(lost).length ? { ...others, [activity_type ?? '']: lost } : others,
  }
}
