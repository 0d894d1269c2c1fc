import { dateFrom } from '../../core/data/formatting.ts'
import { onlineTimeout } from '../../machines/data/currentTrackers.ts'
import {
  as,
  collection,
  companyWiseIdQuery,
  type DocumentOf,
  flag,
  idTime,
  list,
  method,
  number,
  publication,
  record,
  securityQueryWrapper,
  text,
  date,
} from '../../platform/data.ts'
import { SEE_ACTIVITIES } from './rights.ts'
import { CurrentActivitiesSchema } from './schemas/currentActivities.ts'

/** Work in progress, as the machines' GPS units tell it. */
export const CurrentActivities = collection('Orvana.CurrentActivities', CurrentActivitiesSchema, {
  grows: true,
  indexes: ['company_id', 'user_id', 'machine_id'],
  helpers: {
    isOnline(): boolean {
      return !!this.last_record_id && Date.now() - idTime(this.last_record_id).getTime() < onlineTimeout()
    },
    /** "před 5 minutami"; false if it was never heard. */
    lastOnline(): string | false {
      return this.last_record ? dateFrom(this.last_record.local_time ?? this.last_record.local_date) : false
    },
  },
  finders: {
    /** The latest that the user drives or works at. */
    findLast(user: { _id: string } | undefined) {
      const his = { $or: [{ driver_id: user?._id ?? { $in: [] } }, { coworkers: user?._id ?? { $in: [] } }] }
      return this.findOne(securityQueryWrapper(his, user?._id), { sort: { to_date: -1 } })
    },
    findById(id: string, user: { _id: string } | undefined) {
      return this.findOne(companyWiseIdQuery(id, user?._id))
    },
  },
})
export type CurrentActivity = DocumentOf<typeof CurrentActivities>

const reading = { may: SEE_ACTIVITIES, on: 'server' } as const

export const CurrentActivitiesApi = {
  PUB: {
    ALL: publication('Orvana_CurrentActivities_All', { args: [text()], may: SEE_ACTIVITIES }),
    ALL_LIST: publication('Orvana_CurrentActivities_AllList', { may: SEE_ACTIVITIES }),
    /** Of these machines, at work in the range, for so many minutes at least. */
    ALL_TRANSPORTS_FOR_MACHINES: publication('Orvana_CurrentActivities_AllTransportsForMachine', {
      args: [list(text()), date(), date(), number().optional()],
      clean: true,
      may: SEE_ACTIVITIES,
    }),
  },
  getLastCurrentActivity: method('Activities_CurrentActivities_GetLastCurrentActivity', {
    args: [],
    ...reading,
    gives: as<CurrentActivity | undefined>(),
  }),
  getActivity: method('Activities_CurrentActivities_GetCurrentActivity', {
    args: [record({ _id: text() })],
    ...reading,
    gives: as<CurrentActivity | undefined>(),
  }),
}

export const ScoutApi = {
  /** Asks for the work to be told anew from its track; nobody waits for it. */
  recomputeActivityDetails: method('Orvana_ScoutApi_recomputeActivityDetails', {
    args: [record({ activityId: text(), store: flag().optional() })],
    clean: true,
    may: SEE_ACTIVITIES,
    on: 'server',
    gives: as<null>(),
  }),
}
