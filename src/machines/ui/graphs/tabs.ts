/** The views of the work that machines and implements did. */
export const TABS = {
  ACTIVITIES_IN_HECTARES: 'activities_in_hectares',
  ACTIVITIES: 'activities',
  ACTIVITIES_TRANSPORT: 'activities_transport',
  ACTIVITIES_DISTANCE: 'activities_distance',
  ACTIVITIES_TIMELINE: 'activities_timeline',
} as const
export type GraphTab = (typeof TABS)[keyof typeof TABS]
