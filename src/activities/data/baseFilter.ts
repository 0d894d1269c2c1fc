/*
 * Translates a filter shared between screens into the shape that activities are filtered by. Most
 * values are carried over under other names, while customer and crop have no counterpart in the
 * result: they are first looked up as field ids, within what the given user's security query
 * admits. Those ids and the directly chosen fields are intersected, and the outcome travels as
 * activityFields.
 */
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { securityQueryWrapper } from '../../platform/data.ts'
import { picked } from './filterQuery.ts'
import type { ActivityFilter, BaseFilter } from './schemas/filters.ts'
import { ActivityFilters } from './tables/activityFilters.ts'

/**
 * Bounds of duration are multiplied by this, so 90 becomes 5,400,000; a missing bound becomes 0.
 */
const MINUTE = 60_000

/** The fields that a filter leaves; nothing when it asks for none in particular. */
function fieldsOf({ fields, customer, crop }: BaseFilter, userId: string): string[] | undefined {
  const asked: string[][] = []
  if (fields?.length) asked.push(fields)
  if (picked(customer).length) {
    const his = securityQueryWrapper({ 'land_area.UZIVATEL.OBCHODNIJMENO': customer }, userId)
    asked.push(
      Fields.find(his, { fields: { _id: 1 } })
        .frozen()
        .map(field => field._id),
    )
  }
  if (picked(crop).length) {
    const grown = securityQueryWrapper({ crop_name: crop }, userId)
    asked.push(
      FieldCrops.find(grown, { fields: { land_area_id: 1 } })
        .frozen()
        .flatMap(({ land_area_id }) => land_area_id ?? []),
    )
  }
  // Without this the reduce below would throw, as it has no initial value.
  if (!asked.length) return undefined
  // Chosen a, b, c with a customer's b, c, d and a crop on c leave c. The set drops a field that
  // several crop records name. An empty result stays an array, so activityFields is still passed
  // on.
  return [...new Set(asked.reduce((left, next) => left.filter(id => next.includes(id))))]
}

/** The filters that other screens share, as those of activities. */
export function convertBaseFilterToActivityFilter(base: BaseFilter, user: { _id: string }): ActivityFilter {
  const activityFields = fieldsOf(base, user._id)
  const driver = picked(base.driver)
  return {
    activityFilter: base.source,
    activityType: base.activityType,
    privateTrack: base.privateTrack,
    activityConfirmed: base.confirmed,
    activityArchived: base.archived,
    from: base.dateFrom,
    to: base.dateTo,
    machines: base.machines,
    aggregations: base.implements,
    customAttributes: base.customAttributes,
    ...(activityFields && { activityFields }),
    activityPlanned: base.planned ?? ActivityFilters.PLAN.ALL,
    activityAssigned: base.assigned,
    activityDriver: driver.length ? driver : base.drivers,
    showTransportsFilter: base.showTransports,
    activityDurationLo: (base.durationLo ?? 0) * MINUTE,
    activityDurationHi: (base.durationHi ?? 0) * MINUTE,
    activityDistanceLo: base.distanceLo ?? 0,
    activityDistanceHi: base.distanceHi ?? 0,
    activityCoveredAreaLo: base.coveredAreaLo ?? 0,
    activityCoveredAreaHi: base.coveredAreaHi ?? 0,
  }
}
