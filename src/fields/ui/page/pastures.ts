import type { Activity } from '../../../activities/data/activities.ts'

/** Animals that grazed on a field. */
export interface Pasture {
  /** Of the work that tells of it. */
  _id: string
  number: number | undefined
  number_unit: string | undefined
  animal: string
  from_date: Date | undefined
  to_date: Date | undefined
}

/** A work may take several kinds of animals out; each is an entry of its own. */
export const pasturesIn = (works: readonly Activity[]): Pasture[] =>
  works.flatMap(({ _id, from_date, to_date, inputs }) =>
    (inputs ?? []).flatMap(({ livestock, input_name }) =>
      livestock || input_name
        ? {
            _id,
            from_date,
            to_date,
            number: livestock?.number,
            number_unit: livestock?.number_unit,
            animal: livestock?.feeding_category_name ?? input_name ?? '',
          }
        : [],
    ),
  )
