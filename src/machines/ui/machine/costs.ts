import { getActivityTypeLabel } from '../../../activities/data/typeLooks.ts'
import { type FuelNorm, UserActivities } from '../../../activities/data/userActivities.ts'
import { settleRefusal } from '../../../platform/browser.ts'
import { type ChangedMeanwhile, Failure } from '../../../platform/data.ts'
import { type Amortization, recountDepreciation } from '../../data/depreciation.ts'
import { MImplements } from '../../data/implements.ts'
import { AmortizationSchema, MachineCosts } from '../../data/schemas/machines.ts'
import { merged, type Parts } from './mergedChanges.ts'
import type { ImplementNorm } from './rules.ts'

type Values = Record<string, unknown>
/** What a form has changed, and what stood there before. */
export interface Edits {
  changes: Values
  before: Values
}

/** What a field is made of, so that two people may each change a part of it. */
interface Divided<V> {
  parts(value: V | null | undefined): Parts
  whole(parts: Parts): unknown
  nameOf(part: string): string | undefined
}

const norms: Divided<readonly FuelNorm[]> = {
  parts: rows => new Map(UserActivities.createOrUpdateFuelCons(rows ?? []).map(row => [row.activity_type, row])),
  whole: parts => [...parts.values()],
  nameOf: getActivityTypeLabel,
}
/** An implement may stand there twice, and nobody has touched the second row by changing another one. */
const implementNorms: Divided<readonly ImplementNorm[]> = {
  parts(rows) {
    const parts = new Map<string, ImplementNorm>()
    for (const row of rows ?? []) {
      const ofSame = [...parts.values()].filter(({ implement_id }) => implement_id === row.implement_id)
      parts.set(`${row.implement_id} ${ofSame.length}`, row)
    }
    return parts
  },
  whole: parts => [...parts.values()],
  nameOf: part => MImplements.findOne(part.split(' ')[0])?.name,
}
const amortization: Divided<Partial<Amortization>> = {
  parts: value => new Map(Object.entries(value ?? {}).filter(([field]) => field !== 'depreciation')),
  whole(parts) {
    const figures = Object.fromEntries(parts) as Partial<Amortization>
    return { ...figures, depreciation: recountDepreciation(figures) }
  },
  nameOf: field => AmortizationSchema.fields[field as keyof Amortization].rules.label,
}
const single = (field: keyof typeof MachineCosts.fields): Divided<unknown> => ({
  parts: value => new Map([[field, value]]),
  whole: parts => parts.get(field) ?? null,
  nameOf: () => MachineCosts.fields[field].rules.label,
})
const FIELDS: Readonly<Record<string, Divided<never>>> = {
  fuel_cons: norms,
  m_implements: implementNorms,
  amortization,
  transport_fuel_consumption: single('transport_fuel_consumption'),
}

/**
 * Stores norms and depreciation. What a colleague has changed meanwhile stays, down to the single norm or figure; only
 * where both have changed the same does the refusal remain. Everything else is stored by then, and the form holds the
 * colleague's changes beside its own.
 */
export async function saveCosts(
  { changes, before }: Edits,
  { send, edit }: { send(costs: Values): Promise<unknown>; edit(field: string, value: unknown): void },
): Promise<void> {
  const now: Values = {}
  let refusal: Failure | undefined
  const fieldsNow = () =>
    Object.entries(now).map(([field, theirs]) => {
      const { parts, whole, nameOf } = FIELDS[field]!
      const [began, mine, stored] = [before[field], changes[field], theirs].map(value => parts(value as never))
      const { both, ...results } = merged(began!, mine!, stored!)
      return { field, names: both.map(nameOf), mine: whole(results.mine), theirs: whole(results.theirs) }
    })
  const isStored = async () => {
    const agreed = Object.fromEntries(fieldsNow().map(({ field, theirs }) => [field, theirs]))
    if (refusal) settleRefusal(refusal)
    try {
      await send({ ...changes, ...agreed, before: { ...before, ...now } })
      return true
    } catch (failure) {
      refusal = failure as Failure
      if (refusal.error !== 'common.changedMeanwhile') throw failure
      Object.assign(now, (refusal.details as ChangedMeanwhile).now)
      return false
    }
  }
  while (!(await isStored()));

  const disputed = fieldsNow().filter(({ names }) => names.length)
  if (!refusal || !disputed.length) return
  for (const { field, mine } of disputed) edit(field, mine)
  throw new Failure(refusal.error, refusal.reason, {
    ...(refusal.details as ChangedMeanwhile),
    fields: disputed.map(({ field }) => field),
    now: Object.fromEntries(disputed.map(({ field, theirs }) => [field, theirs])),
    what: disputed.flatMap(({ names }) => names).join(', '),
  })
}
