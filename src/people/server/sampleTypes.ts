import { ActivitySystemTypes, UserActivities, UserActivitiesApi } from '../../activities/data/userActivities.ts'
import { asUser, sample, samplePerson } from '../../platform/server.ts'

sample('activity types', ['accounts'], () =>
  asUser(samplePerson('farmer'), () => {
    const { FIELD, GENERAL } = ActivitySystemTypes.TYPE
    for (const [name, system_type, color] of [
      ['Sběr kamene', FIELD, '#d7ccc8'],
      ['Úklid dvora', GENERAL, '#cfd8dc'],
    ] as const)
      UserActivities.insert({
        name,
        system_type,
        type_id: UserActivitiesApi.createTypeId(name),
        theme: { color, dark: false },
      })
  }),
)
