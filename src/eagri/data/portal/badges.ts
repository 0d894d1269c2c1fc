import { Users } from '../../../accounts/data/users.ts'

/** The first steps of a new farm, as its people's profiles keep them. */
export const BADGE = {
  EAGRI_CREDENTIALS: 'eagri_credentials',
  /** A problem while it is set: the stored account is refused. */
  EAGRI_CREDENTIALS_ERROR: 'eagri_credentials_error',
  FIRST_ACTIVITY: 'first_activity',
  FIRST_MACHINE: 'first_machine',
  FIRST_CROP: 'first_crop',
  FIELDS_CHECK_OK: 'fields_check_ok',
  FIRST_FIELD_IMPORTED: 'first_field_imported',
  FIRST_EAGRI_LAND_AREA_IMPORTED: 'first_eagri_land_area_imported',
  GPS_WORKING_AFTER_ASSIGNED_TO_MACHINE: 'gps_working_after_assigned_to_machine',
} as const
export type Badge = (typeof BADGE)[keyof typeof BADGE]

const needed = [
  BADGE.EAGRI_CREDENTIALS,
  BADGE.FIRST_ACTIVITY,
  BADGE.FIRST_FIELD_IMPORTED,
  BADGE.FIRST_EAGRI_LAND_AREA_IMPORTED,
  BADGE.FIRST_CROP,
  BADGE.FIRST_MACHINE,
] as const

export type Badged = { profile?: { badges?: Record<string, unknown> | undefined } | undefined } | undefined

export function lacks(user: Badged, last: Badge): boolean | undefined {
  const badges = user?.profile?.badges
  return badges && ([...needed, last].some(badge => !badges[badge]) || Boolean(badges[BADGE.EAGRI_CREDENTIALS_ERROR]))
}

/** Whether the user still needs to be shown his first steps. */
export const showGuide = (user: Badged): boolean => lacks(user, BADGE.FIELDS_CHECK_OK) ?? false

/** Marks a step as taken, or tells what is wrong; false takes the mark away. What is so already is not written. */
export function setBadge(userId: string | undefined, badge: Badge, value: boolean | string = true): void {
  const user = Users.findOne(userId, { fields: { 'profile.badges': 1 } })
  if (!user || (user.profile?.badges?.[badge] ?? false) === value) return
  const path = `profile.badges.${badge}`
  Users.update(user._id, value ? { $set: { [path]: value } } : { $unset: { [path]: 1 } })
}
