import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { textTable } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'

// A record can be saved before all of it is known, and a proposal is confirmed by one tap. Until the rest is there, the
// record books leave it out and the stores know nothing of it.

const LACKS = ['fertilizer', 'protection', 'seed', 'dose', 'purpose', 'yield', 'land'] as const
export type Lack = (typeof LACKS)[number]

const nameOf = textTable('activities.lacks.', LACKS)
/** "chybí hnojivo" */
export const lackText = (lack: Lack): string => nameOf(lack)

type Told = Pick<Activity, 'activity_type'> &
  Partial<Pick<Activity, 'inputs' | 'activity_data' | 'land_areas' | 'custom_objects'>> &
  Partial<Pick<Activity, 'done' | 'is_not_confirmed' | 'archived'>>
type Input = NonNullable<Activity['inputs']>[number]

/** What a kind of work hardly does without; leaves are sprayed with fertilisers too. */
const needed: Readonly<Record<string, { lack: Lack; types: readonly string[] }>> = {
  [ActivityType.FERTILIZING]: { lack: 'fertilizer', types: ['fertilizer'] },
  [ActivityType.SPRAYING]: { lack: 'protection', types: ['protection', 'fertilizer', 'other'] },
  [ActivityType.PLANTING]: { lack: 'seed', types: ['crop'] },
}
export const needsProduct = (activityType: string | null | undefined): boolean => !!needed[activityType ?? '']

export interface Purposeful {
  protection?: { targetOrganism?: string | null | undefined; reason?: string | null | undefined } | null | undefined
}
/** The books take it from the register where a product is approved against one thing alone. */
export function onlyReason({ reason }: NonNullable<Purposeful['protection']>): string | undefined {
  const [only, ...others] = new Set(reason?.split(', ').filter(Boolean))
  return others.length ? undefined : only
}
export const hasPurpose = ({ protection }: Purposeful): boolean =>
  !!protection && !!(protection.targetOrganism || onlyReason(protection))

export const lacksPurpose = (input: Input): boolean => input.input_type === 'protection' && !hasPurpose(input)

/** What the law or the stores still need of a record of finished work. Nothing of plans, proposals and archived records. */
export function whatLacks(activity: Told): Lack[] {
  const { activity_type: type = '', done, is_not_confirmed, archived, activity_data, custom_objects } = activity
  if (done === false || is_not_confirmed || archived) return []
  const products = (activity.inputs ?? []).filter(({ livestock }) => !livestock)
  const { lack, types = [] } = needed[type] ?? {}
  const isUsed = ({ input_type, input_id, input_name }: Input) =>
    types.includes(input_type) && (!!input_id || !!input_name)
  const onLand = !!lack || type === ActivityType.HARVESTING
  const lacks: [Lack | undefined, boolean][] = [
    [lack, !products.some(isUsed)],
    ['dose', products.some(({ dose }) => !dose)],
    ['purpose', products.some(lacksPurpose)],
    ['yield', type === ActivityType.HARVESTING && !activity_data?.yield],
    ['land', onLand && !custom_objects?.length && !computeActivityCompleteArea(activity)],
  ]
  return lacks.flatMap(([name, isMissing]) => (name && isMissing ? name : []))
}
