import { currentUser, Users } from '../../accounts/data/users.ts'
import { currentCaller, flag, method, record, text } from '../../platform/data.ts'

interface ListViews {
  activitiesTable?: boolean
}

/** Whether somebody sees his list of works as a table. Whomever `_id` names, it is the caller's own choice. */
export const ActivitiesSettingsApi = {
  /** Nothing until he has chosen. */
  getSettings: method('Orvana_ActivitiesSettings_GetSettings', {
    args: [record({ _id: text().optional() })],
    may: 'signedIn',
    run: (): boolean | undefined => (currentUser()?.profile?.views as ListViews | undefined)?.activitiesTable,
  }),
  submitSettings: method('Orvana_ActivitiesSettings_SubmitSettings', {
    args: [record({ _id: text().optional(), showTable: flag() })],
    may: 'signedIn',
    run({ showTable }): void {
      Users.update(currentCaller().userId, { $set: { 'profile.views.activitiesTable': showTable } })
    },
  }),
}
