import { Activities, type Activity } from '../../../activities/data/activityRecords.ts'
import { CurrentActivities } from '../../../activities/data/currentActivities.ts'
import { shiftsOf } from '../../../activities/data/workTime.ts'
import { addDays } from '../../../core/data/dates.ts'
import { round } from '../../../core/data/numbers.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { afterCommit, same } from '../../../platform/data.ts'
import { asUser } from '../../../platform/server.ts'
import { FASTEST_WORK } from '../../data/detection/visits.ts'
import { findImplementWidth, USUAL_WIDTH } from '../../data/implementWidth.ts'
import { type Machine, Machines } from '../../data/machineRecords.ts'
import { setDetection } from '../../data/trackDetection.ts'
import { reportsByParts, withPlace } from '../units/reading.ts'
import { coveredAreas } from './covered.ts'
import { packed } from './packedTrack.ts'
import { isMeasured, lastTold, type LastTrackValues, timesTold } from './trackValues.ts'

/** Milliseconds between two looks at work that goes on. */
const PAUSE = 3 * 60_000

const widthOf = ({ machine_id, implements: used, activity_type }: Activity) =>
  findImplementWidth(machine_id, used, activity_type) ?? USUAL_WIDTH

/** What the machine reported in the first week of a time, and the places at which it may have worked. */
async function trackOf(machine: Machine, from: Date, to: Date): Promise<{ reports: number; places: Float64Array[] }> {
  const latest = addDays(from, 7)
  const track = { reports: 0, places: [] as Float64Array[] }
  for await (const part of reportsByParts(machine, from, to < latest ? to : latest)) {
    const points = withPlace(part)
    track.reports += points.length
    track.places.push(packed(points.filter(({ speed }) => speed <= FASTEST_WORK)))
  }
  return track
}

/** Somebody asks for it, the work is known to have another width, or its track may have grown. */
type Reason = 'asked' | 'width' | 'track'

/** Works out from the track how much of each field was worked, and writes it down. */
async function measure(id: string, reason: Reason): Promise<void> {
  const asked = reason === 'asked'
  const activity = Activities.findOne(id)
  const machine = Machines.findOne(activity?.machine_id)
  const { from_date, to_date, land_areas = [] } = activity ?? {}
  if (!activity || !machine || !from_date || !to_date || !land_areas.length) return
  // whoever writes his work down himself knows its hectares
  if (!activity.proposed_by_scout && !asked) return
  const told = lastTold(activity)
  const { from, to } = timesTold(activity)
  const track = await trackOf(machine, new Date(from), new Date(to))
  const isKnown = track.reports === told.reports && land_areas.every(area => typeof area.covered_area === 'number')
  // the farm may have other implements and outlines by now, which change nothing of what was done
  if (reason === 'track' && isKnown) return
  const isKept = reason === 'track' && !activity.is_not_confirmed
  const width = (isKept && told.width) || widthOf(activity)
  // between the works that a record was merged from the machine may have done others
  const tracks = asked
    ? await Promise.all(shiftsOf(activity).map(shift => trackOf(machine, shift.from_date, shift.to_date)))
    : [track]
  const fields = new Map(
    Fields.find({ _id: { $in: land_areas.map(area => area.land_area_id) } })
      .frozen()
      .map(field => [field._id, field]),
  )
  const drawn = land_areas.flatMap(({ land_area_id }) => fields.get(land_area_id)?.polygon ?? [])
  if (drawn.length < land_areas.length) return
  const areas = await coveredAreas({
    tracks: tracks.map(({ places }) => places),
    width,
    fields: drawn,
  })
  if (!areas.length) return
  const measured = new Map(
    land_areas.map(({ land_area_id }, i) => {
      const covered = areas[i] ?? 0
      const whole = fields.get(land_area_id)?.size
      const isWhole = !!whole && covered >= (whole * machine.scout_completed_threshold) / 100
      return [land_area_id, round(isWhole ? whole : covered, 2)]
    }),
  )
  asUser(machine.user_id, () => keep(id, measured, { reports: track.reports, width }, asked))
}

const together = (areas: NonNullable<Activity['land_areas']>) =>
  round(
    areas.reduce((sum, area) => sum + (area.covered_area ?? 0), 0),
    2,
  )

function keep(
  id: string,
  measured: ReadonlyMap<string, number>,
  by: Pick<LastTrackValues, 'reports' | 'width'>,
  asked: boolean,
): void {
  // the farmer may have changed it meanwhile
  const record = Activities.findOne(id)
  const { land_areas = [], merged_to, proposed_by_scout, merged_from, telematics } = record ?? {}
  if (!record || !land_areas.length || merged_to || (merged_from?.length && !asked)) return
  const told = lastTold(record)
  const now = new Date()
  // hectares that somebody has typed himself stay, unless he asks
  const following = land_areas.filter(area => measured.has(area.land_area_id) && (asked || isMeasured(area, told)))
  const changed = land_areas.map(area =>
    following.includes(area)
      ? { ...area, covered_area: measured.get(area.land_area_id), scout_area_last_update: now }
      : area,
  )
  const land = Object.fromEntries(following.map(({ land_area_id: field }) => [field, measured.get(field)]))
  if (following.length)
    Activities.update(id, {
      $set: {
        land_areas: changed,
        covered_area: together(changed),
        ...(proposed_by_scout && { telematics: { ...telematics, land: { ...told.land, ...land }, ...by } }),
      },
    })
  const scout_covered_area = round(
    [...measured.values()].reduce((sum, hectares) => sum + hectares, 0),
    2,
  )
  CurrentActivities.update(id, { $set: { scout_covered_area } })
}

const measuredAt = new Map<string, number>()
let last: Promise<void> = Promise.resolve()

/** One after another, as each reads a whole track. */
export function measureSoon(id: string, reason: Reason = 'track'): Promise<void> {
  last = last
    .then(() => measure(id, reason))
    .catch(error => console.error('Worked land could not be measured:', id, error))
  return last
}

/** Answers once all that was asked for so far is measured. */
export const allMeasured = (): Promise<void> => last

/** Work that goes on is measured every few minutes, and once more when it is over. */
export function measureNowAndThen(id: string, isOver: boolean, now: number): void {
  if (!isOver && now - (measuredAt.get(id) ?? 0) < PAUSE) return
  if (isOver) measuredAt.delete(id)
  else measuredAt.set(id, now)
  // its record is written in the transaction that runs
  afterCommit(() => measureSoon(id))
}

setDetection({ recompute: id => measureSoon(id, 'asked') })

// with the kind of work and its implement the width is known, which the track alone doesn't tell; until somebody confirms the
// work, the farm may also enter what it was done with
const TELL_WIDTH = ['activity_type', 'implements', 'machine_id', 'is_not_confirmed'] as const
Activities.after.update.push((activity, before) => {
  if (!activity.proposed_by_scout || !activity.land_areas?.length) return
  if (TELL_WIDTH.every(key => same(activity[key] ?? null, before[key] ?? null))) return
  const { width = widthOf(before) } = lastTold(activity)
  if (widthOf(activity) !== width) afterCommit(() => measureSoon(activity._id, 'width'))
})
