import { ActivityType } from '../../../core/data/tables/activityTypes.ts'

/** What the fields of an `ActivityFilter` may say; most are text keys of their own labels too, odd spelling included. */
export const ActivityFilters = {
  ALL: 'activity.filter.all',
  AUTO: 'activity.filter.auto',
  MANUAL: 'activity.filter.manual',
  TYPES: ActivityType.ALL_NO_SCOUTS,
  ALL_TYPES: 'activity.filter.types.all',
  CONFIRMED: 'activity.filter.confirmed',
  NOT_CONFIRMED: 'activity.filter.not_confirmed',
  USER_CONFIRMED: 'activity.filter.user_confirmed',
  USER_NOT_CONFIRMED: 'activity.filter.user_not_confirmed',
  CONFIRMED_NOT_FILTERED: 'activity.filter.confirmed_not_filtered',
  ARCHIVED: 'activity.filter.archived',
  NOT_ARCHIVED: 'activity.filter.not_archived',
  PRIVATE_TRACK: 'activity.filter.private_track',
  BUSINESS_TRACK: 'activity.filter.business_track',
  WITHOUT_DRIVER: 'activity.filter.withour_driver',
  WITHOUT_MACHINE: 'activity.filter.without_machine',
  WITHOUT_ACTIVITY_TYPE: 'activity.filter.withour_activity_type',
  ONLY_TRANSPORTS: 'activity.filter.only_transports',
  PLAN: {
    ALL: 'activity.filter.plan.all',
    ALL_NOT_PLANNED: 'activity.filter.plan.all_not_planned',
    PLANNED: 'activity.filter.plan.planned',
    DONE: 'activity.filter.plan.done',
    NOT_DONE: 'activity.filter.plan.not_done',
    /** Whatever was done, planned or not. */
    CARRIED_OUT: 'activity.filter.plan.carried_out',
  },
  GROUP: {
    ALL: 'activity.filter.group.all',
    ANIMALS: 'activity.filter.group.animals',
    PLANTS: 'activity.filter.group.plants',
  },
} as const
