import { currentRoute } from '../../../platform/browser.ts'

/** Where a work lies open over its record book. It is no step of its own, so that whoever closes it is back where he was. */
export const workAt = (activityId: string) => ({
  query: { ...currentRoute().query, activity_id: activityId },
  replace: true,
})
