import {
  type AnyRecord,
  Failure,
  type Input,
  owned,
  type SchemaError,
  type Selector,
  unchangedSince,
} from '../../platform/data.ts'

interface Form extends AnyRecord {
  partial(): AnyRecord
}

/**
 * What a form has sent, as far as the schema knows it: screens send what they show along. Of a stored record the fields
 * that were changed suffice; emptied ones are null, so that they are emptied in the record too.
 */
export function entered<F extends Form>(form: F, given: unknown): Partial<Input<F>> {
  const stored = !!(given as { _id?: unknown } | undefined)?._id
  try {
    return (stored ? form.partial() : form).clean(given, { insert: false, clearing: true }) as Partial<Input<F>>
  } catch (fault) {
    const { reason, details } = fault as SchemaError
    throw new Failure(501, reason, details)
  }
}

/** Forms send in `before` what the fields were when they were opened. */
export function mustBeUnchanged(current: { _id: string }, given: unknown, values: object): void {
  const { before = {} } = given as { before?: Record<string, unknown> }
  const known = Object.entries(before).filter(([path]) => path.split('.', 1)[0]! in values)
  unchangedSince(current, Object.fromEntries(known), values)
}

interface Findable {
  find(asked: Selector): { count(): number }
}

/** A record that names another farm's would show it, or write to it. */
export function mustBeOwn(records: Findable, id: string | null | undefined): void {
  if (id && !records.find(owned(id)).count()) throw new Failure(404, 'common.notFound')
}

export function mustBePositive(amount: number | null | undefined): asserts amount is number {
  if (!amount || !(amount > 0)) throw new Failure(422, 'stores.refusals.amount')
}
