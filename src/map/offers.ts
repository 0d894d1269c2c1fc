import { publicSettings } from '../platform/data.ts'
import type { ExtGoogleMap } from './library/extGoogleMap.ts'
import type { BegunField } from './store/leftDrawings.ts'

export type { ExtGoogleMap }
export { platColours } from './data/platColours.ts'
export { default as BarMenu } from './ui/BarMenu.vue'
export { default as Distance_panel } from './ui/Distance_panel.vue'
export { default as FieldEditControlPanel } from './ui/FieldEditControlPanel.vue'
export { default as FloatingCard } from './ui/FloatingCard.vue'
export { useFolded } from './ui/floatingCards.ts'
export type { AerialLand } from './library/aerialView.ts'
export { default as AerialPicture } from './ui/AerialPicture.vue'
export { default as PlaceMap } from './ui/PlaceMap.vue'
export { OrStaticMap, type PicturePolygon } from './library/staticMap.ts'

/** Opens the map for the outline of a new field. */
export async function drawField(begun: BegunField): Promise<void> {
  const drawings = await import('./store/leftDrawings.ts')
  drawings.drawField(begun)
}

let loaded: Promise<typeof import('./library/index.ts')> | undefined

/**
 * Everything about maps, once their classes are there:
 *
 *     const { FAM } = await loadMap()
 *     const map = FAM.instance()
 *     map.show()
 *     …
 *     map.removeAllMapObjects() // when the page is left
 *     map.hide()
 */
export function loadMap(): Promise<typeof import('./library/index.ts')> {
  loaded ??= start().catch((error: unknown) => {
    loaded = undefined // without a network it is tried again
    throw error
  })
  return loaded
}

async function start() {
  const [library, { farmKnowledge }, { loadMaps }, { useMaps }] = await Promise.all([
    import('./library/index.ts'),
    import('./store/farmKnowledge.ts'),
    import('./engine/index.ts'),
    import('./library/maps.ts'),
  ])
  useMaps(await loadMaps({ key: publicSettings.googleMapsKey }))
  library.knowFarm(farmKnowledge)
  return library
}
/**
 * What the parts of the map screen are given. Whoever shows machines and their tracks there takes their data from it, in
 * a file that is the part's `props` in the `map` slots:
 *
 *     export default ({ machines }: OpenMap) => machines.machinesPanelData()
 *
 * - panel "machines": `machines.machinesPanelData()`
 * - panel "tracks": `tracks.tracksPanelData()`
 * - bottom panel "Telematics_real_time_info_bar": `machines.telematicsRealTimePanelData()`
 * - bottom panel "Telematics_info_bar": `tracks.telematicsPanelData()`
 * - bottom panel "Tracks_info_bar": `tracks.tracksBottomPanelData()`
 *
 * The map opens and closes the bottom panels under these names.
 */
export type { OpenMap } from './store/openMap.ts'
export type { TracksFilter } from './store/tracks/index.ts'
export type { FieldOnMap } from './store/screen.ts'
export { type FieldSearchResult } from './store/fieldSearch.ts'

/** The map with live machines and their tracks, and what it tells of worked land. */
export async function loadMachineMap(): Promise<typeof import('./store/machineMapOffers.ts')> {
  await loadMap()
  return import('./store/machineMapOffers.ts')
}
