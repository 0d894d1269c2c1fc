/*
 * Gathers what the areas of the program bring to the map and hands it out as lists holding only
 * what the user may use, sorted by `order`. The item types are derived from the `map` slots of
 * `Area`, so a change there reaches every list here. Each call filters afresh and keeps nothing.
 * Starting the areas and turning a part into a component both load code on demand, so either can
 * finish after the map has been left.
 */
import { type Component, type FunctionalComponent, h } from 'vue'
import { type Area, areas, whenNeeded } from '../../platform/browser.ts'
import { type Permission, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import type { OpenMap } from './openMap.ts'

type Slots = NonNullable<Area['map']>
/**
 * Keeps only slots that hold lists; for one that is no list, such as the function `start`, `Each`
 * comes out as `never`.
 */
type Slot<Name extends keyof Slots> = Extract<Slots[Name], readonly unknown[] | undefined>
type Each<Name extends keyof Slots> = NonNullable<Slot<Name>>[number]

export type MapPanel = Each<'panels'>
export type MapWindow = Each<'windows'>
export type MapPart = Each<'bottomPanels'>
export type MapLayer = Each<'layers'>
export type FieldAction = Each<'fieldActions'>
type OtherSearch = Each<'searches'>
/** One thing that such a search has found. */
export type MapFinding = Awaited<ReturnType<Awaited<ReturnType<OtherSearch['find']>>['default']>>[number]

interface Offered {
  may?: Permission | readonly Permission[]
  order?: number
}
/**
 * Without `may` a part is open to everybody; of several permissions one is enough, and an empty
 * list lets nobody in.
 */
const mayUse = ({ may }: Offered): boolean => !may || [may].flat().some(each => userIsInRoleOrIsCompanyAdmin(each))

/** What all areas bring of a kind and this user may use, in its order. */
function brought<Part extends object>(of: (slots: Slots) => readonly Part[] | undefined): Part[] {
  const all = areas.flatMap(({ map }) => (map && of(map)) ?? [])
  // A missing `order` counts as 0, so -1 comes before it and 1 after; equal ones keep the sequence
  // of the areas.
  return all.filter(mayUse).sort((one: Offered, other: Offered) => (one.order ?? 0) - (other.order ?? 0))
}

export const panels = (): MapPanel[] => brought(({ panels }) => panels)
export const bottomPanels = (): MapPart[] => brought(({ bottomPanels }) => bottomPanels)
export const windows = (): MapWindow[] => brought(({ windows }) => windows)
export const bareWindows = (): MapPart[] => brought(({ bareWindows }) => bareWindows)
export const layers = (): MapLayer[] => brought(({ layers }) => layers)
export const fieldActions = (): FieldAction[] => brought(({ fieldActions }) => fieldActions)
export const searches = (): OtherSearch[] => brought(({ searches }) => searches)

/** Each area begins by itself: one that fails leaves the map to the others. */
export function startParts(map: OpenMap): void {
  for (const { name, map: slots } of areas)
    slots
      ?.start?.()
      .then(({ default: start }) => map.screen.isOpen() && start(map as never))
      .catch((failure: unknown) => console.error(`The map goes without ${name}:`, failure))
}

/**
 * Vue remounts when it is given a different component, so a part must get the same one each time
 * it is asked for.
 */
const made = new WeakMap<MapPart, Component>()

/** The part as a component that takes the open map and nothing else. */
export function componentOf(part: MapPart): Component {
  const known = made.get(part) ?? lazily(part)
  made.set(part, known)
  return known
}

const lazily = ({ component, props }: MapPart): Component =>
  whenNeeded(async () => {
    const [{ default: shown }, given] = await Promise.all([component(), props?.()])
    // Props are worked out during rendering, so reactive values read there bring about a new
    // rendering.
    const part: FunctionalComponent<{ map: OpenMap }> = ({ map }) => h(shown, given?.default(map as never))
    part.props = ['map']
    return part
  })
