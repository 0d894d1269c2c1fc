/*
 * Gathers what is known of one work into a single reactive object. The id leads to the activity,
 * the activity to its machine, fields, implements and people, and the machine to its track. Track
 * points, field shapes and the width then flow into the measuring of the covered land, which
 * starts anew whenever one of them changes. While the work is live the track grows by polling;
 * once it ends, the track is asked for again as a whole. Call it within a component's setup or
 * another effect scope, since the watchers, the timer and the late answers are tied to the end of
 * that scope.
 */
import type { MultiPolygon, Polygon } from 'geojson'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { partsOf } from '../../../core/data/geometry/shapes.ts'
import { userNameEmail } from '../../../core/data/userLabels.ts'
import { fieldQuestions, type FieldWithCrop } from '../../../fields/data/fieldQuestions.ts'
import { CurrentTrackers, CurrentTrackersApi } from '../../../machines/data/currentTrackers.ts'
import { findImplementWidth, USUAL_WIDTH } from '../../../machines/data/implementWidth.ts'
import { MImplements, MImplementsApi } from '../../../machines/data/implements.ts'
import { type Machine, Machines, MachinesApi } from '../../../machines/data/machines.ts'
import { type Track, TracksApi } from '../../../machines/data/tracks.ts'
import { loadMachineMap } from '../../../map/offers.ts'
import { latest, useAnswer, useSubscription } from '../../../platform/browser.ts'
import { Activities, ActivitiesApi, type Activity } from '../../data/activities.ts'
import { CurrentActivities } from '../../data/currentActivities.ts'
import { useNamedRecords } from '../list/namedRecords.ts'
import { oneAtATime } from './oneAtATime.ts'

/** Milliseconds between two looks at a track that still grows. */
const AGAIN = 60_000

/** Metres that an implement may work in one pass. */
export const isWidth = (metres: number | null): metres is number => !!metres && metres > 0 && metres <= 100

export interface CoveredLand {
  /** Hectares. */
  area?: number
  polygon: Polygon | MultiPolygon
}
/**
 * A track is a list of lines and each line a list of points, hence the two steps down.
 */
export type TrackPoint = Track[number][number]

/** A work that a machine's track tells of: where it drove, what land it covered, with what and who. All of it reactive. */
export function useProposal(id: () => string) {
  // An empty id asks for nothing and subscribes to nothing, so the proposal may be set up before a
  // work is chosen.
  const loaded = useAnswer(() => (id() ? ActivitiesApi.getById.call(id()) : undefined))
  useSubscription(ActivitiesApi.PUB.ALL, () => (id() ? [id()] : undefined))
  /** What anybody changes shows at once. */
  const activity = computed(() => Activities.findOne(id()) ?? loaded.value)
  useNamedRecords(() => (activity.value ? [activity.value] : []))

  const machineId = computed(() => activity.value?.machine_id)
  useSubscription(MachinesApi.PUB.ALL, () => (machineId.value ? [machineId.value] : undefined))
  useSubscription(MImplementsApi.PUB.ALL)
  // whoever may not see the farm's machines still sees the one that he drove
  const machine = computed(
    () => Machines.findOne(machineId.value) ?? (loaded.value as { machine?: Machine } | undefined)?.machine,
  )

  const current = computed(() => CurrentActivities.findOne(id()))
  // Either record can end it: the work is live only while a current record exists and neither that
  // nor the activity is closed.
  const isLive = computed(() => !!current.value && !current.value.closed && !activity.value?.closed)

  // Joined into a string, and the date below turned into a number, because these compare by value:
  // a renewed record with the same fields and start gives equal results and doesn't count as a
  // change. Fields 'a' and 'b' become 'a,b' and are split again for the question; no fields give
  // an empty string, which asks nothing.
  const fieldIds = computed(() => (activity.value?.land_areas ?? []).map(area => area.land_area_id).join())
  const from = computed(() => activity.value?.from_date?.getTime())
  const fields = useAnswer(() =>
    fieldIds.value && from.value
      ? fieldQuestions.getByIds.call(fieldIds.value.split(','), new Date(from.value))
      : undefined,
  )
  const track = useTrack(id, machineId, isLive)

  // Implements written on the work come first; only when there are none do those count that are
  // connected in the current record.
  const implementIds = computed(() => {
    const { implements: used = [] } = activity.value ?? {}
    return used.length ? used : (current.value?.connected?.m_implements ?? []).map(({ _id }) => _id)
  })
  const usualWidth = computed(
    () => findImplementWidth(machineId.value, implementIds.value, activity.value?.activity_type) ?? USUAL_WIDTH,
  )
  /** What somebody tries in its place; null when he has emptied the field. */
  const triedWidth = ref<number | null>()
  // Only `undefined` means that nobody has tried a width. An emptied field is null and stays null,
  // so the usual width doesn't jump back in while somebody is typing.
  const width = computed(() => (triedWidth.value === undefined ? usualWidth.value : triedWidth.value))
  const covered = useCoveredLand(
    () => track.points,
    () => fields.value ?? [],
    () => width.value,
  )

  // The driver comes first, and the set drops him when he is also among the others. Users
  // connected in the current record replace the coworkers, even if their list is empty. Whoever
  // has no label is left out.
  const people = computed(() => {
    const { driver_id, coworkers = [] } = activity.value ?? {}
    const seen = current.value?.connected?.users?.map(({ _id }) => _id) ?? coworkers
    return [...new Set([driver_id, ...seen])].flatMap(person => (person && userNameEmail(person)) || [])
  })

  // Getters keep the values reactive for whoever reads them through this object; taking them apart
  // once would only keep what they were at that moment.
  return {
    get activity(): Activity | undefined {
      return activity.value
    },
    get state() {
      return loaded.state
    },
    get machine() {
      return machine.value
    },
    get fields(): readonly FieldWithCrop[] {
      return fields.value ?? []
    },
    get isLive() {
      return isLive.value
    },
    get people() {
      return people.value
    },
    get implements() {
      return MImplements.find({ _id: { $in: [...implementIds.value] } }).fetch()
    },
    get width() {
      return width.value
    },
    tryWidth: (tried: number | null | undefined) => void (triedWidth.value = tried ?? null),
    get covered() {
      return covered.land.value
    },
    get measuring() {
      return covered.busy.value
    },
    track,
  }
}
export type Proposal = ReturnType<typeof useProposal>

type Given<T> = Readonly<{ value: T }>

/** Where the machine drove. While it works on, the track is continued every minute, and its pin in between. */
function useTrack(id: () => string, machineId: Given<string | null | undefined>, isLive: Given<boolean>) {
  const whole = useAnswer(() => (id() ? TracksApi.getTrackById.call(id(), false) : undefined))
  // A shallow ref notices only a new array, so lines are added by replacing it and never by
  // pushing.
  const added = shallowRef<Track>([])
  const lines = computed<Track>(() => [...(whole.value ?? []), ...added.value])
  const points = computed(() => lines.value.flat())

  const asking = latest()
  onScopeDispose(asking.drop)
  // Asks for what has come since the last known point, so each round begins where the one before
  // ended. Without a point or a machine there is nothing to go on from. Lines of a single point
  // are dropped, as they show no way driven.
  function goOn() {
    const last = points.value.at(-1)
    if (!last || !machineId.value) return
    const rest = TracksApi.getTrackByRange.call(machineId.value, new Date(last.logger_date), new Date())
    void asking(rest, found => (added.value = [...added.value, ...found.filter(line => line.length > 1)]))
  }
  // The condition is a plain boolean, so the timer isn't started again by each new point, only
  // when the work becomes live or its whole track arrives. The cleanup stops it when that changes
  // or the scope ends.
  watch(
    () => isLive.value && !!whole.value,
    (grows, _, onCleanup) => {
      if (!grows) return
      goOn()
      const timer = setInterval(goOn, AGAIN)
      onCleanup(() => clearInterval(timer))
    },
    { immediate: true },
  )
  // once it is over, the server knows better where the work has ended
  watch(
    () => isLive.value,
    goesOn => {
      if (goesOn) return
      // The order matters: first late additions are dropped, then the collected ones emptied, and
      // only then is the whole track asked for. Otherwise the end of the drive could stand in the
      // lines twice.
      asking.drop()
      added.value = []
      whole.ask()
    },
  )

  useSubscription(CurrentTrackersApi.PUB.ALL, () => (isLive.value && machineId.value ? [machineId.value] : undefined))
  const tracker = computed(() =>
    isLive.value && machineId.value ? CurrentTrackers.findOne({ machine_id: machineId.value }) : undefined,
  )
  return {
    get lines() {
      return lines.value
    },
    get points() {
      return points.value
    },
    get state() {
      return whole.state
    },
    get tracker() {
      return tracker.value
    },
  }
}

/** The part of the fields that the machine has worked, measured beside the page whenever something of it changes. */
function useCoveredLand(
  points: () => readonly TrackPoint[],
  fields: () => readonly FieldWithCrop[],
  width: () => number | null,
) {
  const land = shallowRef<CoveredLand>()
  // Loading the map and measuring both take time, so this is looked at before the work and again
  // before its result is kept.
  let isLeft = false
  onScopeDispose(() => (isLeft = true))

  // Points, fields and width are read when a run starts. What changes during a run leads to one
  // more, so the last result belongs to the latest values. Without points or field shapes nothing
  // is measured and the land stays as it was, while an unusable width clears it.
  const { run, busy } = oneAtATime(async () => {
    const drawn = fields().flatMap(({ polygon }) => (polygon ? partsOf(polygon) : []))
    const metres = width()
    if (isLeft || !points().length || !drawn.length) return
    if (!isWidth(metres)) return void (land.value = undefined)
    const { GoogleMapsHelpers } = await loadMachineMap()
    // One shape out of all parts of all fields: a field of two parts and a field of one give three
    // entries in `coordinates`.
    const together: MultiPolygon = { type: 'MultiPolygon', coordinates: drawn.map(({ coordinates }) => coordinates) }
    // half of the implement works on each side of the track
    const found = await GoogleMapsHelpers.computeActivityAreaCut(points(), together, metres / 2)
    if (!isLeft) land.value = found
  })
  watch([points, fields, width], () => void run(), { immediate: true })
  return { land, busy }
}
