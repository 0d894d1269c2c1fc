import { Activities, type Activity } from '../../../activities/data/activityRecords.ts'
import { CurrentActivities } from '../../../activities/data/currentActivities.ts'
import { asPeopleSaid } from '../../../activities/data/fuelOfActivity.ts'
import { addDays } from '../../../core/data/dates.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import type { DetectedWork } from '../../data/detection/works.ts'
import type { Machine } from '../../data/machineRecords.ts'
import { recordId } from '../units/positions.ts'
import type { DetectedPart } from './keptActivities.ts'
import { isThrownAway } from './thrownAway.ts'
import { isUntouched } from './trackValues.ts'

/** What a machine's work is to the farm's books, with the record that it belongs to. */
type Kind =
  /** Another machine's record says that it carries the same unit. */
  | { kind: 'notOurs'; record?: undefined }
  /** Whoever has written the work down himself isn't asked about it again: his record gets the track. */
  | { kind: 'written'; record: Activity }
  /** Its record follows the track. */
  | { kind: 'followed'; record: Activity }
  /** It gets a record: of a ride, or a proposal that the farmer is asked about. */
  | { kind: 'new'; record?: undefined }
  /** A ride that isn't over yet, or what somebody has thrown away. */
  | { kind: 'onMapAlone'; record?: undefined }

/** Decides, and changes nothing; `stored` is the record that has the work's own id. */
export function kindOf(machine: Machine, work: DetectedPart, isOver: boolean, stored: Activity | undefined): Kind {
  const current = CurrentActivities.findOne(work.id)
  const owner = (stored ?? current)?.machine_id
  if (owner && owner !== machine._id) return { kind: 'notOurs' }
  if (stored && !stored.proposed_by_scout) return { kind: 'written', record: withinItsTime(stored, machine) }
  if (stored && !isOutgrown(stored, work)) return { kind: 'followed', record: stored }

  // its proposal was deleted while the machine went on
  const wasProposed = !!current?.land_area_ids?.length
  const written = wasProposed ? undefined : findWritten(machine, work)
  if (written) return { kind: 'written', record: written }
  const isDue = work.fields.length ? !wasProposed : isOver
  // whoever has thrown a proposal away doesn't want it back
  return { kind: isDue && !isThrownAway(machine._id, work) ? 'new' : 'onMapAlone' }
}

/** The first minutes on a field look like a ride. */
const isOutgrown = (ride: Activity, { fields }: DetectedWork): boolean =>
  fields.length > 0 && !ride.land_areas?.length && isUntouched(asPeopleSaid(ride))

/** A record that somebody has written has had the track of the whole work, until that took too long. */
function withinItsTime(written: Activity, { tracker_id }: Machine): Activity {
  const { last_record_id: last = '', ...others } = written
  return last > recordId(tracker_id, written.to_date.getTime()) ? others : written
}

/** What somebody has written down himself is the same work if the machine was on the way for half of that time. */
function findWritten(machine: Machine, { from, to, fields }: DetectedWork): Activity | undefined {
  const meanwhile = {
    from_date: { $gte: addDays(new Date(from), -3), $lte: new Date(to) },
    to_date: { $gte: new Date(from) },
  }
  const written = Activities.find({ machine_id: machine._id, ...meanwhile, archived: null, proposed_by_scout: null })
  return written.fetch().find(({ from_date, to_date, land_areas = [], activity_type, planned }) => {
    if (planned || !from_date || !to_date) return false
    const both = Math.min(to, to_date.getTime()) - Math.max(from, from_date.getTime())
    const isThere = fields.length
      ? fields.some(({ id }) => land_areas.some(area => area.land_area_id === id))
      : activity_type === ActivityType.TRANSPORT
    return isThere && both >= (to - from) / 2
  })
}
