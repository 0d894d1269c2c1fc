/*
 * Tells the map which panels, bottom bars, components and store belong to tracks. Everything is
 * given as a function that imports on demand, so nothing is loaded until it is asked for. Props
 * come the same way: a promise of a module whose default export takes the open map and returns the
 * data of the panel. Parts wrapped in `withReplay` bring the replay store along.
 */
import type { OpenMap } from '../../../map/offers.ts'
import { type Area, loadStores } from '../../../platform/browser.ts'

type Slots = NonNullable<Area['map']>

/** Whatever replays a track needs the store of the replay. */
const withReplay =
  <Shown>(load: () => Promise<Shown>) =>
  async (): Promise<Shown> => {
    // The component and the store load side by side, and the component is handed over only when
    // both are there. If either fails, the whole loading fails.
    const [shown] = await Promise.all([load(), loadStores(['telematicsStore'])])
    return shown
  }
/** What a part of the map is given, by the open map. */
const data =
  <Told extends object>(of: (tracks: OpenMap['tracks']) => Told) =>
  () =>
    Promise.resolve({ default: ({ tracks }: OpenMap) => of(tracks) })

export const stores = {
  telematicsStore: () => import('../../store/tracks/telematicsStore.ts'),
} satisfies Area['stores']

export const components: Area['components'] = {
  Machines_tracks_panel: () => import('./Machines_tracks_panel.vue'),
  Telematics_info_bar: withReplay(() => import('./Telematics_info_bar.vue')),
  Telematics_real_time_info_bar: () => import('./Telematics_real_time_info_bar.vue'),
  TelematicsRealTimeGraph: () => import('./TelematicsRealTimeGraph.vue'),
  Track_summary: () => import('./Track_summary.vue'),
  TrackFilterForm: () => import('./TrackFilterForm.vue'),
  TrackReplay: withReplay(() => import('./TrackReplay.vue')),
  Tracks_info_bar: withReplay(() => import('./Tracks_info_bar.vue')),
}

export const panels: NonNullable<Slots['panels']> = [
  {
    name: 'tracks',
    label: 'packages.ui-map-lib.components.Map_menu_panel.menuItems.tracks',
    icon: 'icon-nastroje_jizdy',
    order: 40,
    component: () => import('./Machines_tracks_panel.vue'),
    props: data(tracks => tracks.tracksPanelData()),
  },
]

export const bottomPanels: NonNullable<Slots['bottomPanels']> = [
  {
    name: 'Telematics_info_bar',
    component: withReplay(() => import('./Telematics_info_bar.vue')),
    props: data(tracks => tracks.telematicsPanelData()),
  },
  {
    name: 'Tracks_info_bar',
    component: withReplay(() => import('./Tracks_info_bar.vue')),
    props: data(tracks => tracks.tracksBottomPanelData()),
  },
  {
    name: 'Telematics_real_time_info_bar',
    component: () => import('./Telematics_real_time_info_bar.vue'),
    // Written out because `data` passes on `tracks` alone, and these values come from `machines`.
    props: () => Promise.resolve({ default: ({ machines }: OpenMap) => machines.telematicsRealTimePanelData() }),
  },
]
