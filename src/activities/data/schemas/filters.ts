import { chosen } from '../../../core/data/schemas/defs.ts'
import { anything, date, type Doc, list, number, record, text, whole } from '../../../platform/data.ts'

// Screens keep values of their own among their filters, and send all of them. What is declared here is taken, the rest
// dropped; a value of another shape is refused, as it would become a part of a query.

const isTexts = (value: unknown) => Array.isArray(value) && value.every(each => typeof each === 'string')
const textOrTexts = () =>
  anything<string | readonly string[]>()
    .check(value => typeof value === 'string' || isTexts(value) || 'common.badArguments')
    .optional()
const flagOrText = () =>
  anything<boolean | string>()
    .check(value => typeof value === 'boolean' || typeof value === 'string' || 'common.badArguments')
    .optional()
const isPlain = (value: unknown) => value === null || ['string', 'number', 'boolean'].includes(typeof value)
/** More attributes than anybody looks by at once: everybody would wait while each work is compared with hundreds of them. */
const MOST_ATTRIBUTES = 20
const isFilledIn = (value: unknown) => (Array.isArray(value) ? value.length > 0 : !!value)
/** Values by the ids of the farm's own attributes. */
const attributes = () =>
  anything<Record<string, unknown>>()
    .check(values => {
      const sound = ([id, value]: [string, unknown]) =>
        /^\w+$/.test(id) && (isPlain(value) || (Array.isArray(value) && value.every(isPlain)))
      const isSound = typeof values === 'object' && Object.entries(values).every(sound)
      return (isSound && Object.values(values).filter(isFilledIn).length <= MOST_ATTRIBUTES) || 'common.badArguments'
    })
    .optional()
const ids = () => list(text()).optional()

const direction = () => number().allowed([1, -1]).optional()

export const ActivityFilterSchema = record({
  activityFilter: text().optional(),
  activityType: textOrTexts(),
  activityConfirmed: text().optional(),
  activityArchived: text().optional(),
  privateTrack: text().optional(),
  userConfirmed: text().optional(),
  from: date().optional(),
  to: date().optional(),
  machines: ids(),
  /** Implements. */
  aggregations: ids(),
  /** An empty list is no field, nothing is all of them. */
  activityFields: chosen().optional(),
  activityPlanned: text().optional(),
  activityAssigned: textOrTexts(),
  activityDriver: textOrTexts(),
  /** Whoever had a part in it, not only those who drove. */
  activityPeople: ids(),
  /** True, false, or `ONLY_TRANSPORTS`. */
  showTransportsFilter: flagOrText(),
  /** Milliseconds. */
  activityDurationLo: number().optional(),
  activityDurationHi: number().optional(),
  activityDistanceLo: number().optional(),
  activityDistanceHi: number().optional(),
  /** Hectares. */
  activityCoveredAreaLo: number().optional(),
  activityCoveredAreaHi: number().optional(),
  customAttributes: attributes(),
  activityGroup: text().optional(),
  activityCropNames: ids(),
  limit: whole().min(0).max(10_000).optional(),
  skip: whole().min(0).max(10_000_000).optional(),
  sort: record({
    from_date: direction(),
    to_date: direction(),
    activity_type: direction(),
    last_update: direction(),
  }).optional(),
})
export type ActivityFilter = Doc<typeof ActivityFilterSchema>

/** The filters that other screens share, under the names they have there. */
export const BaseFilterSchema = record({
  customer: text().optional(),
  fields: chosen().optional(),
  crop: text().optional(),
  source: text().optional(),
  activityType: textOrTexts(),
  privateTrack: text().optional(),
  confirmed: text().optional(),
  archived: text().optional(),
  dateFrom: date().optional(),
  dateTo: date().optional(),
  machines: ids(),
  implements: ids(),
  customAttributes: attributes(),
  planned: text().optional(),
  assigned: textOrTexts(),
  driver: text().optional(),
  drivers: ids(),
  showTransports: flagOrText(),
  /** Minutes. */
  durationLo: number().optional(),
  durationHi: number().optional(),
  distanceLo: number().optional(),
  distanceHi: number().optional(),
  coveredAreaLo: number().optional(),
  coveredAreaHi: number().optional(),
})
export type BaseFilter = Doc<typeof BaseFilterSchema>
