import { computed, shallowRef, watch } from 'vue'
import { currentUser } from '../../accounts/data/users.ts'
import { CurrentActivitiesApi } from '../../activities/data/currentActivities.ts'
import type { Place } from '../../core/data/geometry/index.ts'
import type { TelematicsSample } from '../../machines/data/tracks.ts'
import { useSubscription } from '../../platform/browser.ts'
import { userIsInRole } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import { pollingPeriod } from '../data/deviceSettings.ts'
import {
  type CurrentTracker,
  CurrentTrackers,
  notDeleted,
  type Machine,
  Machines,
  MImplements,
  PolledTrackers,
  TrackersApi,
} from '../data/trackers.ts'
import { isLayerOn } from './layerSwitches.ts'
import { grown } from './liveSeries.ts'
import { onlineFirst, sortFor } from './machineOrder.ts'
import { machineMap } from './orMap/index.ts'
import type { MapScreen } from './screen.ts'

/** What lies below the map while it follows a machine. */
const LIVE_BAR = 'Telematics_real_time_info_bar'
const ASK_DRIVER_EVERY = 15_000

/** Shows where the farm's machines are and follows one of them, for as long as the map screen is open. */
export function liveMachines(screen: MapScreen) {
  const { fam, state } = screen
  const map = machineMap()
  /** Where positions are read: what the server sends by itself, or what the device asks for now and then. */
  const source = shallowRef<typeof CurrentTrackers | typeof PolledTrackers>(CurrentTrackers)
  const getCurrentTracker = (trackerId: string | undefined): CurrentTracker | undefined =>
    trackerId ? source.value.findOne({ tracker_id: trackerId }) : undefined

  const focusedMachine = computed(() =>
    state.focusedTrackerId ? Machines.findOne({ ...notDeleted, tracker_id: state.focusedTrackerId }) : undefined,
  )
  useSubscription(TrackersApi.MACHINES)
  useSubscription(TrackersApi.IMPLEMENTS)
  useSubscription(TrackersApi.TRACKERS, () => (source.value === CurrentTrackers ? [] : undefined))
  // engine, height and times come of the followed machine alone
  useSubscription(TrackersApi.TRACKERS, () => focusedMachine.value && [focusedMachine.value._id])

  /** The only machine that somebody may see who sees his own work alone. */
  const lastMachine = shallowRef<string | null>(null)
  async function askForLastMachine(): Promise<void> {
    const work = await CurrentActivitiesApi.getLastCurrentActivity.call().catch(() => undefined)
    if (work?.machine_id) lastMachine.value = work.machine_id
  }
  watch(
    () => userIsInRole('activities.owner.view'),
    (ownOnly, _, onCleanup) => {
      if (!ownOnly) return
      void askForLastMachine()
      const timer = setInterval(() => void askForLastMachine(), ASK_DRIVER_EVERY)
      onCleanup(() => clearInterval(timer))
    },
    { immediate: true },
  )

  /** Begins anew with the settings of the device as they are now. */
  function observe(): void {
    const settings = screen.getMapSettings()
    source.value = pollingPeriod(settings) ? PolledTrackers : CurrentTrackers
    const followed = () => focusedMachine.value?._id
    map.observeMachines(Machines, source.value, MImplements, () => lastMachine.value, null, null, settings, followed)
  }
  watch(lastMachine, observe)

  /** Once the map is on the page. */
  function start(): void {
    map.machineIconOptions = { noLegend: !isLayerOn('machineLabels') }
    map.setOnMachineFocusChange(trackerId => {
      state.focusedTrackerId = trackerId
      if (trackerId) screen.openBottomPanel(LIVE_BAR)
      else if (state.activeBottomPanel === LIVE_BAR) screen.closeBottomPanel()
    })
    screen.onLeave(() => map.leave())
    observe()
  }

  const series = shallowRef<readonly TelematicsSample[]>([])
  watch(
    () => state.focusedTrackerId,
    (tracker_id, _, onCleanup) => {
      series.value = []
      if (!tracker_id) return
      const take = (tracker: CurrentTracker) => (series.value = grown(series.value, tracker))
      const forget = () => (series.value = [])
      onCleanup(CurrentTrackers.find({ tracker_id }).observe({ added: take, changed: take, removed: forget }))
    },
  )

  function showLabels(on: boolean): void {
    map.machineIconOptions = { noLegend: !on }
    for (const machine of Machines.find(notDeleted).fetch())
      map.updateMachineIcon(machine, source.value, map.machineIconOptions)
  }

  function placeOf({ tracker_id }: Machine): Place | undefined {
    const { lat, lng } = getCurrentTracker(tracker_id)?.last_position_record ?? {}
    return lat && lng ? { lat, lng } : undefined
  }

  function follow(machine: Machine): void {
    const place = placeOf(machine)
    if (!place) return void feedback('packages.ui-map.pages.Map_page.feedbacks.noGpsSignal', 10_000)
    if (state.isMobile) screen.openPanel('closed')
    fam.setCenter(place)
    fam.setZoom(15)
    map.focusMachine(machine.tracker_id)
  }
  const resetMachineFocus = () => map.focusMachine(null)

  /** As the user wants them sorted. */
  function sorted(): Machine[] {
    const { machineSortMode = 'online' } = (currentUser()?.profile?.mapSettings ?? {}) as { machineSortMode?: string }
    const machines = Machines.find(notDeleted, { sort: sortFor(machineSortMode) }).fetch()
    return machineSortMode === 'online' ? onlineFirst(machines, getCurrentTracker) : machines
  }

  return {
    map,
    start,
    /** After a change of the device's settings. */
    observe,
    showLabels,
    focusedMachine,
    placeOf,
    resetMachineFocus,

    /** For the panel that lists the machines. */
    machinesPanelData: () => ({
      machines: sorted(),
      getCurrentTracker,
      onMachineClick: follow,
      onMachineFocusReset: resetMachineFocus,
      focusedMachine: focusedMachine.value,
      isMachineFocused: (trackerId?: string): boolean =>
        trackerId ? trackerId === state.focusedTrackerId : !!state.focusedTrackerId,
    }),

    /** For the live graphs below the map. */
    telematicsRealTimePanelData: () => ({
      telematicsSpeed: series.value,
      onOpen: () => screen.openBottomPanel(LIVE_BAR),
      onClose() {
        resetMachineFocus()
        if (state.isSmallScreen) screen.openPanel('machines')
      },
    }),
  }
}

export type LiveMachines = ReturnType<typeof liveMachines>
