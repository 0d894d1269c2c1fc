import { answer, settings } from '../../platform/server.ts'
import { CurrentTrackers, CurrentTrackersApi } from '../data/currentTrackers.ts'

/** Degrees to the north in one step, about a metre. */
const STEP = 0.00001
let timer: NodeJS.Timeout | undefined

/** Positions that no machine has driven have no place on a server that farms rely on. */
const isTrial = () => settings.environment !== 'production'

answer(CurrentTrackersApi.fakeData, ({ tracker_id }) => {
  if (!isTrial()) return
  clearInterval(timer)
  timer = setInterval(() => {
    const { _id, last_record, last_position_record } = CurrentTrackers.findOne({ tracker_id }) ?? {}
    if (!_id || last_record?.lat === undefined) return
    const lat = last_record.lat + STEP
    const next = lat + STEP
    const moved = (record: typeof last_record, own: number) => ({
      ...record,
      lat: own,
      ...(record.point && { point: { ...record.point, coordinates: [record.point.coordinates[0] ?? 0, next] } }),
    })
    const placed = last_position_record ?? last_record
    CurrentTrackers.update(_id, {
      $set: { last_record: moved(last_record, lat), last_position_record: moved(placed, next) },
    })
  }, 300).unref()
})
answer(CurrentTrackersApi.stopFakeData, () => {
  if (isTrial()) clearInterval(timer)
})
