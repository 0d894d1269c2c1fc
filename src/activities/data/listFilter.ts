/*
 * Turns the loosely typed values of the filter panel into a query for activities. Small readers
 * give undefined for whatever is empty or of the wrong type, which lets a list fall back to a
 * single value through ??. At the end the undefined keys are dropped, so the query holds only what
 * was asked.
 */
import { readNumber } from '../../core/data/numbers.ts'
import { ALL } from '../../widgets/data/activityFilters.ts'
import type { Filters } from '../../widgets/data/filters.ts'
import type { ActivityFilter } from './schemas/filters.ts'

const MINUTE = 60_000

/**
 * An empty list counts as no choice; were it returned as it is, the fallback to a single value
 * would never be reached.
 */
const texts = (value: unknown) => (Array.isArray(value) && value.length ? (value as string[]) : undefined)
const text = (value: unknown) => (typeof value === 'string' && value && value !== ALL ? value : undefined)
const day = (value: unknown) => (value instanceof Date ? value : undefined)
/**
 * Null, an empty value and zero all end as undefined, so a bound of 0 is no bound; text goes
 * through readNumber, which takes 1,5 as 1.5.
 */
const typed = (value: unknown) => (typeof value === 'string' ? readNumber(value) : Number(value)) || undefined
/**
 * Gives milliseconds: 30 becomes 1,800,000, and an unset bound becomes 0 and then undefined.
 */
const minutes = (value: unknown) => (typed(value) ?? 0) * MINUTE || undefined

/** The names of the companies that work the land; none for all of them. */
export const customersOf = ({ customer, customers }: Filters): string[] =>
  texts(customers) ?? [text(customer) ?? []].flat()

/**
 * What a list of activities asks the server for, out of the filters that its panel, its chips and its saved sets share.
 * `customerFields` is the land of the chosen customers; an empty list is no land.
 */
export function activityFilterOf(filters: Filters, customerFields?: readonly string[]): ActivityFilter {
  const chosen = texts(filters.fields)
  // With both lists only the fields in both remain, possibly none; with one of them, that one
  // counts. An empty result is kept, as it means no land and not all land.
  const fields =
    chosen && customerFields ? chosen.filter(id => customerFields.includes(id)) : (chosen ?? customerFields)
  const asked: ActivityFilter = {
    activityFilter: text(filters.source),
    activityType: texts(filters.multipleActivityTypes) ?? text(filters.activityType),
    activityConfirmed: text(filters.confirmed),
    activityArchived: text(filters.archived),
    activityPlanned: text(filters.planned),
    activityGroup: text(filters.activityGroup),
    privateTrack: text(filters.privateTrack),
    userConfirmed: text(filters.userConfirmed),
    from: day(filters.dateFrom),
    to: day(filters.dateTo),
    machines: texts(filters.machines) ?? [text(filters.machine) ?? []].flat(),
    aggregations: texts(filters.implements),
    activityFields: fields && [...fields],
    activityDriver: texts(filters.multipleDrivers) ?? text(filters.driver),
    activityAssigned: texts(filters.assigned) ?? text(filters.assigned),
    showTransportsFilter: filters.showTransports as boolean | string | undefined,
    activityCropNames: texts(filters.crops),
    customAttributes: filters.customAttributes as Record<string, unknown> | undefined,
    activityDurationLo: minutes(filters.durationLo),
    activityDurationHi: minutes(filters.durationHi),
    activityDistanceLo: typed(filters.distanceLo),
    activityDistanceHi: typed(filters.distanceHi),
    activityCoveredAreaLo: typed(filters.coveredAreaLo),
    activityCoveredAreaHi: typed(filters.coveredAreaHi),
  }
  // Compares with undefined and not by truthiness, so that false for transports and empty lists
  // still reach the server.
  return Object.fromEntries(Object.entries(asked).filter(([, value]) => value !== undefined))
}
