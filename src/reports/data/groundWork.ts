import { ActivityType } from '../../core/data/tables/activityTypes.ts'

interface Doing {
  activity_type?: string | null | undefined
  inputs?: readonly { input_type?: string | null | undefined }[] | null | undefined
}

const preparing = new Set<unknown>([ActivityType.FERTILIZING, ActivityType.PLANTING, ActivityType.TILLING])

const haymaking = new Set<unknown>([ActivityType.CUTTING, ActivityType.TURNING, ActivityType.MTURNING])

/** Work on clover and grass that stand under another crop. */
export const isHaymaking = ({ activity_type }: Doing): boolean => haymaking.has(activity_type)

const withStraw = new Set<unknown>([
  ActivityType.TURNING,
  ActivityType.MTURNING,
  ActivityType.PRESSING,
  ActivityType.WRAPPING,
  ActivityType.TRANSPORT,
])

/** Work on what lies on the field: straw, right after a harvest. */
export const isWithStraw = ({ activity_type }: Doing): boolean => withStraw.has(activity_type)

/** Work on what grows there, or on the weeds in stubble. */
export const isProtection = ({ activity_type, inputs }: Doing): boolean =>
  activity_type === ActivityType.SPRAYING || !!inputs?.some(input => input.input_type === 'protection')

/** Work on the ground itself: once a crop has left it, that is for the next one. */
export const isGroundWork = ({ activity_type, inputs }: Doing): boolean =>
  preparing.has(activity_type) ||
  !!activity_type?.startsWith(`${ActivityType.TILLING}_`) ||
  (activity_type !== ActivityType.SPRAYING && !!inputs?.some(input => input.input_type === 'fertilizer'))
