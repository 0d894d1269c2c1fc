/*
 * Lets the user search where machines have driven, and ties together what of it lies on the map:
 * the ways of a whole period, one opened track, and tracks added singly. The submitted filter is
 * the shared state. From it comes the question for the subscriptions, whose works are then read
 * from the local collections, while the overview and the drawn ways are asked for separately. The
 * data for the panel and the two bars is built from these same parts, so an action in one shows in
 * the others.
 */
import { computed, shallowReactive } from 'vue'
import { Activities } from '../../../activities/data/activityRecords.ts'
import { ActivitiesApi } from '../../../activities/data/activities.ts'
import { CurrentActivities, CurrentActivitiesApi } from '../../../activities/data/currentActivities.ts'
import { overlapping } from '../../../activities/data/finderQueries.ts'
import { typeLooks } from '../../../activities/data/typeLooks.ts'
import { UserActivities, UserActivitiesApi } from '../../../activities/data/userActivities.ts'
import { type TracksOverview, TracksApi } from '../../../machines/data/tracks.ts'
import type { MachineTrack } from '../../../machines/store/tracks/track.ts'
import { act, failureText, latest, useSubscription } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import { notDeleted, Machines } from '../../data/trackers.ts'
import type { LiveMachines } from '../liveMachines.ts'
import type { MapScreen } from '../screen.ts'
import { addedTracks } from './addedTracks.ts'
import { isOld } from './look.ts'
import { openedTrack } from './openedTrack.ts'
import { periodTracks } from './periodTracks.ts'
import type { Driven } from './places.ts'
import { trackPlaces } from './places.ts'

/** What lies below the map for a search, and for the track that was opened. */
const TIMELINE_BAR = 'Tracks_info_bar'
const TRACK_BAR = 'Telematics_info_bar'
const PANEL = 'tracks'

/** What the filter of tracks asks for. */
export interface TracksFilter {
  company_branch_id?: readonly string[]
  machine_id: readonly string[]
  from: Date
  to: Date
  /** Draw all that was driven, too. */
  showOnMap: boolean
  /** Minutes, also as they were typed. */
  min_duration: number | string
}

/**
 * A work that has no end date counts as driven until now.
 */
const drivenOf = ({ machine_id = '', from_date, to_date }: MachineTrack): Driven => ({
  machine_id,
  from: from_date ?? new Date(),
  to: to_date ?? new Date(),
})

/** Where machines have driven: the search of tracks, and what of them is on the map. */
export function machineTracks(screen: MapScreen, machines: LiveMachines, onEditDrawingClick: () => void) {
  const { fam, state } = screen
  const searched = shallowReactive({
    machinesTracksFilter: null as TracksFilter | null,
    machineTracksOverview: null as TracksOverview | null,
  })
  // This callback reads `opened`, which is declared only further down, so it must not run before
  // the setup below is done.
  const placesOf = trackPlaces(screen, machines, ({ logger_date }) => {
    const replayed = opened.state.replayData
    if (!replayed) return
    // The first point at or after the given time: with points at 10:00, 10:05 and 10:10, the time
    // 10:07 gives position 2. For 10:12 there is none, and the last point is taken instead.
    const next = replayed.findIndex(point => point.logger_date >= logger_date)
    void act('telematicsStore/setPos', next < 0 ? replayed.length - 1 : next)
  })
  const period = periodTracks(screen, placesOf)
  const added = addedTracks(screen, placesOf)
  const opened = openedTrack(screen, machines, placesOf)
  const overview = latest()
  // A report that arrives after the page was left is not wanted any more.
  screen.onLeave(overview.drop)

  const question = computed(() => {
    const { machine_id, from, to, min_duration } = searched.machinesTracksFilter ?? {}
    if (!machine_id || !from || !to) return undefined
    // A copy, since setUTCSeconds changes a date in place and the filter goes back to the panel as
    // its default. An end of 14:30:00 becomes 14:30:59, so the last minute counts too.
    const end = new Date(to)
    end.setUTCSeconds(59)
    // A typed "5" becomes 5; an empty or unreadable duration becomes 0, which asks for no least
    // length.
    return [[...machine_id], from, end, Number(min_duration) || 0] as const
  })
  const asked = () => question.value && ([...question.value] as [string[], Date, Date, number])
  const lists = [
    useSubscription(ActivitiesApi.PUB.ALL_TRANSPORTS_FOR_MACHINES, asked),
    useSubscription(CurrentActivitiesApi.PUB.ALL_TRANSPORTS_FOR_MACHINES, asked),
  ]
  useSubscription(UserActivitiesApi.PUB.ALL)
  // A refused list counts as finished, or the loading would never end after a refusal.
  const tracksLoading = computed(() => !!question.value && lists.some(list => !list.ready() && !list.refused()))

  /** Other pages have left works of theirs in the mirror. */
  const theirs = () => {
    // Without a question the list of machines is empty. `$in` then matches nothing, so the two
    // dates don't matter.
    const [machines, from, to] = question.value ?? [[], new Date(), new Date()]
    return { machine_id: { $in: machines }, archived: null, ...overlapping(from, to) }
  }
  const newestFirst = { sort: { to_date: -1 } } as const
  const tracks = computed(() => {
    // Minutes become milliseconds: 5 gives 300000.
    const longEnough = { duration: { $gte: (question.value?.[3] ?? 0) * 60_000 } }
    return Activities.find({ ...theirs(), ...longEnough }, newestFirst).fetch()
  })
  const currentTracks = computed(() => {
    // Here the length is worked out from the two dates instead of being read from `duration`. If a
    // date is undefined the difference is NaN, the comparison fails and the work is left out.
    const least = (question.value?.[3] ?? 0) * 60_000
    const isLong = ({ from_date, to_date }: { from_date?: Date; to_date?: Date }) =>
      Number(to_date) - Number(from_date) >= least
    return CurrentActivities.find(theirs(), newestFirst).fetch().filter(isLong)
  })
  const workOf = (trackId: string): MachineTrack | undefined =>
    Activities.findOne(trackId) ?? CurrentActivities.findOne(trackId)

  // The view stays as it is while singly added tracks are on the map.
  const refit = () => void (added.ids().length || screen.refitBounds())
  const backToPanel = () => void (state.isSmallScreen && screen.openPanel(PANEL))

  function closeTrack(): void {
    opened.close()
    if (state.activeBottomPanel === TRACK_BAR) screen.closeBottomPanel()
  }

  /** The window of a field would lie over the track, and over what is drawn along it. */
  function closeField(): void {
    const shown = state.showFieldDetailModal
    if (!shown) return
    // A field that is still selected keeps the border of the selection; another one gets its usual
    // colour back.
    const isSelected = state.selectedFields.some(({ _id }) => _id === shown._id)
    fam.getFieldsControl()[isSelected ? 'renderBlackBorder' : 'resetColorForFieldPolygon'](shown._id)
    state.showFieldDetailModal = null
  }

  /** A map that follows a machine would go on after it, away from the tracks. */
  const stayHere = () => machines.resetMachineFocus()

  function openTrack(trackId: string): void {
    const work = workOf(trackId)
    if (!work) return
    closeField()
    stayHere()
    // no bar would move them any more
    period.endReplay()
    // The bar can open before the track has come: `opened.open` sets the activity and the loading
    // state before it first waits.
    screen.openBottomPanel(TRACK_BAR)
    void opened.open(work, drivenOf(work))
  }

  async function showOverview({ machine_id, from, to, min_duration }: TracksFilter): Promise<void> {
    const least = Number(min_duration) || 0
    await overview(TracksApi.trackerReport.call([...machine_id], from, to, least), report => {
      searched.machineTracksOverview = report.resLength ? report : null
      // A track opened while the report was on its way keeps its bar; the timeline doesn't take
      // its place. On a small screen the timeline waits for onShowTimeline.
      if (report.resLength && !state.isSmallScreen && !opened.state.activity) screen.openBottomPanel(TIMELINE_BAR)
    })
    if (overview.state.failure) feedback(failureText(overview.state.failure), 4000)
  }

  function onMachineTracksSubmit(filter: TracksFilter): true {
    // This has to come before the new load, because `clear` disowns whichever load is running.
    // Tracks that were added singly stay on the map.
    period.clear()
    closeTrack()
    searched.machinesTracksFilter = filter
    if (filter.showOnMap) {
      stayHere()
      if (isOld(filter.from)) feedback('packages.ui-map.pages.Map_page.feedbacks.loadingData', 5000)
      void period.load(filter)
    }
    // Not awaited, like the load above: the overview and the drawing run side by side, and neither
    // holds up the other.
    void showOverview(filter)
    return true
  }

  // Functions instead of values, so that whoever reads by name gets what holds at that moment.
  const seen = {
    tracksLoading: () => tracksLoading.value,
    canCancelSearch: () => period.state.canCancelSearch,
    machineTrackMapLoadingProgress: () => period.state.machineTrackMapLoadingProgress,
  }
  /** What panels of tracks read of the page by its name. */
  const readState = <Key extends keyof typeof seen>(key: Key) => seen[key]() as ReturnType<(typeof seen)[Key]>

  const found = () => ({
    tracks: tracks.value,
    currentTracks: currentTracks.value,
    userActivities: UserActivities.find({}).fetch(),
    state: readState,
  })

  return {
    /** Points of all that is on the map. */
    points: () => [...period.points(), ...opened.points(), ...added.points()],
    closeTrack,

    /** For the panel that searches and lists tracks. */
    tracksPanelData: () => ({
      ...found(),
      default: searched.machinesTracksFilter,
      machines: Machines.find(notDeleted, { sort: { order: 1, name: 1 } }).map(machine => ({
        value: machine._id,
        label: machine.name,
        company_branch_id: machine.company_branch_id,
        theme: machine.theme ?? { color: 'transparent', dark: false },
      })),
      machineTracksOverview: searched.machineTracksOverview,
      selectedTracks: added.ids(),
      selectedTracksCount: added.ids().length,
      getActivityTheme: typeLooks.activityThemeByTypeId,
      onMachineTracksSubmit,
      cancelSearch: period.cancelSearch,
      onEditDrawingClick() {
        closeField()
        onEditDrawingClick()
      },
      onTrackClick: (_machineId: string, trackId: string) => openTrack(trackId),
      onAddTrackClick(_machineId: string, trackId: string) {
        const work = workOf(trackId)
        if (state.isSmallScreen) screen.openPanel('closed')
        stayHere()
        // A second click on the same track takes it off again. A work that is in neither
        // collection is passed over.
        if (work) void added.toggle(trackId, drivenOf(work))
      },
      resetSelectedTracks() {
        // The view is fitted last, when the tracks are already gone.
        added.clear()
        closeTrack()
        screen.refitBounds()
      },
      // Ends the search on the map and closes whichever bar is open. Singly added tracks stay, but
      // unlike `refit` this fits the view in spite of them.
      onResetOverviewClick() {
        period.clear()
        closeTrack()
        screen.closeBottomPanel()
        screen.refitBounds()
      },
      onShowTimeline: () => screen.openBottomPanel(TIMELINE_BAR),
      /** The trip book of the last search; nothing when the server fails. */
      async getTracksExportData(): Promise<(string | number)[][] | null> {
        const { machine_id, from, to, min_duration } = searched.machinesTracksFilter ?? {}
        // Before the first search there is nothing to export; the answer is the same null as after
        // a failure.
        if (!machine_id || !from || !to) return null
        const rows = TracksApi.downloadTracks.call([...machine_id], from, to, Number(min_duration) || 0)
        return rows.catch((failure: unknown) => {
          console.warn(failure)
          return null
        })
      },
    }),

    /** For the bar of the opened track. */
    telematicsPanelData: () => ({
      ...opened.state,
      thresholdFn: opened.setThreshold,
      replayFn: opened.replay,
      onClose() {
        closeTrack()
        // Only the lines go. The points of the period are kept, so the timeline can still replay
        // them.
        period.removeLines()
        // The assignment is also the argument: it resets the state and hands false to the map in
        // one step.
        if (state.fullscreen) fam.setFullscreen((state.fullscreen = false), 'iosFullscreen_button')
        refit()
        backToPanel()
      },
    }),

    /** For the bar with the timeline of a search. */
    tracksBottomPanelData: () => ({
      ...found(),
      tracksLoading: tracksLoading.value,
      machineTrackMapLoadingProgress: period.state.machineTrackMapLoadingProgress,
      showReplay: searched.machinesTracksFilter?.showOnMap ?? false,
      replayData: period.state.tracksReplayData,
      replayFn: period.replay,
      onTrackClick: openTrack,
      subscribeRerenderChart: (redraw: () => void) => screen.observableStatePanel.subscribe(redraw),
      unsubscribeRerenderChart: (redraw: () => void) => screen.observableStatePanel.unsubscribe(redraw),
      onClose() {
        // Also gives up a load that is still running. A track that is open keeps its line, as
        // closeTrack isn't called here.
        period.clear()
        screen.closeBottomPanel()
        refit()
        backToPanel()
      },
    }),
  }
}

export type MachineTracks = ReturnType<typeof machineTracks>
