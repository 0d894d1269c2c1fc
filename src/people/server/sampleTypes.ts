/*
 * Adds three kinds of work to the sample farm: one in the fields and two general ones. The cowshed
 * work also gets an entry in the enumerations map, copied from that of stalling, which is why the
 * definitions are named as a prerequisite. `COWSHED` is exported because the attendance sample
 * finds the type by this name.
 */
import { ActivitySystemTypes, UserActivities, UserActivitiesApi } from '../../activities/data/userActivities.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { EnumerationsMap } from '../../definitions/data/enumerationsMap.ts'
import { ownedWhere } from '../../platform/data.ts'
import { asUser, sample, samplePerson } from '../../platform/server.ts'

/** What there is to do when nothing calls to the fields. */
export const COWSHED = 'Práce v kravíně'

/** The farm's accounting counts it as the keeping of animals. */
function paidAsStalling(context_id: string): void {
  const stalling = EnumerationsMap.findOne(ownedWhere({ context: 'activity', context_id: ActivityType.STALLING }))
  // With no mapping of stalling to copy, the cowshed work simply stays unmapped.
  if (!stalling) return
  const { enumeration_id, enumeration_values } = stalling
  EnumerationsMap.insert({ context: 'activity', context_id, enumeration_id, enumeration_values })
}

sample('activity types', ['accounts', 'definitions'], () =>
  asUser(samplePerson('farmer'), () => {
    const { FIELD, GENERAL } = ActivitySystemTypes.TYPE
    for (const [name, system_type, color] of [
      ['Sběr kamene', FIELD, '#d7ccc8'],
      ['Úklid dvora', GENERAL, '#cfd8dc'],
      [COWSHED, GENERAL, '#ffe0b2'],
    ] as const) {
      // Made before the insert, because the activity and its mapping must carry the same id.
      const type_id = UserActivitiesApi.createTypeId(name)
      UserActivities.insert({ name, system_type, type_id, theme: { color, dark: false } })
      if (name === COWSHED) paidAsStalling(type_id)
    }
  }),
)
