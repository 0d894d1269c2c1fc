import { Failure, record, text } from '../../platform/data.ts'

/** What names a single note, list or label. */
export const One = record({ _id: text().optional() })

/** Callers know each refusal by a code of its own. */
export const refusedAs = (code: string) => () => {
  throw new Failure(code, 'common.unauthorized')
}
