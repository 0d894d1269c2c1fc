import { watch } from 'vue'
import { currentUser } from '../../accounts/data/users.ts'
import { areas } from '../../platform/browser.ts'
import type { OpenMap } from './openMap.ts'
import { type MapLayer, layers } from './mapParts.ts'

const isOnAtFirst = (layer: string): boolean =>
  areas.some(({ map }) => map?.layers?.some(({ name, atFirst }) => name === layer && atFirst))

/** Whether the user wants to see a layer of the map. Reactive. */
export const isLayerOn = (layer: string): boolean => currentUser()?.profile?.layers?.[layer] ?? isOnAtFirst(layer)

/** Those whose switch follows the user to every device. */
export const keptLayers = (): MapLayer[] => layers().filter(({ atFirst }) => atFirst !== undefined)

/**
 * Shows or hides what an area draws in the layer, unless the map was left meanwhile. Gives what the area answers, which
 * is 0 where there was nothing to draw.
 */
export async function showLayer(map: OpenMap, { name, show }: MapLayer, isOn: () => boolean): Promise<unknown> {
  const loaded = await show?.()
  if (!loaded || !map.screen.isOpen()) return undefined
  const on = isOn()
  const drawn = await loaded.default(map as never, on, name)
  if (isOn() === on || !on) return drawn
  // switched off while it was still being fetched
  return map.screen.isOpen() ? loaded.default(map as never, false, name) : undefined
}

/** Also what was switched on another device is seen at once. */
export function followLayers(map: OpenMap): void {
  for (const layer of keptLayers()) {
    const isOn = () => isLayerOn(layer.name)
    const follow = (on: boolean, before?: boolean) => {
      if (on || before) void showLayer(map, layer, isOn).catch(console.error)
    }
    watch(isOn, follow, { immediate: true })
  }
}
