import { currentUser } from '../../accounts/data/users.ts'

/** What shows to somebody who has never switched it. */
const ON_AT_FIRST: Readonly<Record<string, boolean>> = { lpisFields: true, customerFields: true, customObjects: true }

/** Whether the user wants to see a layer of the map. Reactive. */
export const isLayerOn = (layer: string): boolean =>
  currentUser()?.profile?.layers?.[layer] ?? ON_AT_FIRST[layer] ?? false
