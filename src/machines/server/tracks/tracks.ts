/*
 * Answers questions about the tracks of machines from what their units reported: drives by period
 * or activity, measured values for a graph, single records and the report nearest to a place.
 * Questions by machine go through the times that the caller may see, those by activity through the
 * rights on activities and the ownership of the machine. Reports are cut, thinned or searched
 * first and turned into records at the end.
 */
import { Activities } from '../../../activities/data/activityRecords.ts'
import { CurrentActivities } from '../../../activities/data/currentActivities.ts'
import { visible } from '../../../activities/data/rights.ts'
import { addDays } from '../../../core/data/dates.ts'
import { cleverSampleTracks, colorTracksBySpeed, sampleTracks } from '../../../core/data/tracks/index.ts'
import { Failure, ownedWhere } from '../../../platform/data.ts'
import { answer } from '../../../platform/server.ts'
import { Machines } from '../../data/machineRecords.ts'
import { type Track, TracksApi } from '../../data/tracks.ts'
import { allReportsOf, type ReportWithPlace, recordOf, type Reported, withPlace } from '../units/reading.ts'
import { drives } from './drives.ts'
import { byDay, seenTimes } from './visibleTimes.ts'

/** A day of a clock change has 25 hours. */
const LONGEST_SLICE = 25 * 3_600_000
/** Samples that a graph can show. */
const MOST_SAMPLES = 3000

/** Only what is left after thinning becomes records. */
const asTrack = (lines: readonly (readonly (ReportWithPlace & { color?: string })[])[]): Track =>
  lines.map(line =>
    line.map(point => ({
      ...recordOf(point),
      lat: point.lat,
      lng: point.lng,
      ...(point.color && { color: point.color }),
    })),
  )

answer(TracksApi.getTrackByRange, async (id, from, to, _a, _b, _c, _d, _e, clever, options) => {
  if (to.getTime() - from.getTime() > LONGEST_SLICE) throw new Failure(501, 'machines.tracks.tooLong')
  const { tolerance, hightQuality } = options ?? {}
  // Each visible time is cut into drives on its own, so no line joins two times between which the
  // caller may see nothing.
  const lines: ReportWithPlace[][] = []
  for (const seen of seenTimes([id], from, to))
    lines.push(...drives(withPlace(await allReportsOf(seen.machine, seen.from, seen.to))))
  const thinned = cleverSampleTracks(lines, {
    ...(typeof tolerance === 'number' && { tolerance }),
    ...(typeof hightQuality === 'boolean' && { hightQuality }),
  })
  return asTrack(clever ? sampleTracks(thinned) : thinned)
})

/** Everything that was reported during an activity; nothing if the caller may not see it. */
async function reportsOfActivity(id: string): Promise<Reported[] | undefined> {
  const work = CurrentActivities.findOne(visible({ _id: id })) ?? Activities.findOne(visible({ _id: id }))
  const machine = Machines.findOne(ownedWhere({ _id: work?.machine_id ?? { $in: [] } }))
  // Undefined keeps an activity that the caller cannot get apart from one without reports; the
  // track by id passes it on, while the telematics and the records answer with an empty list.
  if (!machine || !work?.from_date) return undefined
  const end = work.to_date ?? new Date()
  // work that somebody has written down for weeks is no single track
  const latest = addDays(work.from_date, 7)
  return allReportsOf(machine, work.from_date, end < latest ? end : latest)
}

answer(TracksApi.getTrackById, async (id, categories) => {
  const reports = await reportsOfActivity(id)
  if (!reports) return undefined
  const lines = sampleTracks(drives(withPlace(reports)))
  // Only `false` gives lines without colours; if the categories are null or missing, the colouring
  // still runs and is handed undefined.
  return asTrack(categories === false ? lines : colorTracksBySpeed(lines, categories ?? undefined))
})

answer(TracksApi.getTrackTelematics, async id => {
  const reports = (await reportsOfActivity(id)) ?? []
  // 7000 reports give 3, so reports 0, 3, 6 and so on stay, 2334 in all. Without reports it is 0,
  // but then the filter below has nothing to run on.
  const every = Math.ceil(reports.length / MOST_SAMPLES)
  return reports
    .filter((_, i) => i % every === 0)
    .map(point => {
      const { logger_date: time, speed, alt, accel, fuel, mrpm, mtemp } = recordOf(point)
      return { time, speed, alt, accel, fuel, mrpm, mtemp }
    })
})

answer(TracksApi.getRecordsByActivityId, async id => withPlace((await reportsOfActivity(id)) ?? []).map(recordOf))

answer(TracksApi.getClosestRecord, async (id, from, to, lat, lng) => {
  const narrower = Math.cos((lat * Math.PI) / 180)
  let nearest: { point: ReportWithPlace; away: number } | undefined
  for (const seen of seenTimes([id], from, to))
    for await (const points of byDay(seen))
      for (const point of points) {
        const away = Math.hypot(point.lat - lat, (point.lng - lng) * narrower)
        // Of two points that are equally far away, the one read first stays.
        if (!nearest || away < nearest.away) nearest = { point, away }
      }
  return nearest && recordOf(nearest.point)
})
