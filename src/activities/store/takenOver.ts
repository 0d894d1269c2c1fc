import { formatDatesFromToShort } from '../../core/data/formatting.ts'
import { Fields } from '../../fields/data/fields.ts'
import { feedback } from '../../widgets/offers.ts'
import { ActivitiesApi, getActivityTypeLabel } from '../data/activities.ts'
import { getTakenOver } from '../data/selectedActivities.ts'

// Whoever has selected works may find that some of them are no longer what he has selected.

/** Tells the server which works are meant only as long as no colleague has confirmed them. */
export const meant = (proposals: readonly string[]): { proposals?: string[] } =>
  proposals.length ? { proposals: [...proposals] } : {}

/** Those of the proposals that a change has left out. */
export async function takenOver(proposals: readonly string[]): Promise<string[]> {
  if (!proposals.length) return []
  try {
    return await getTakenOver.call({ ids: [...proposals] })
  } catch (failure) {
    console.error(failure)
    return []
  }
}

const FEW = 5
/** Names what a colleague has archived or confirmed meanwhile. It takes a question to the server, so the form has its say before. */
export async function tellSkipped(ids: readonly string[], time = 15_000): Promise<void> {
  if (!ids.length) return
  const works = await Promise.all(ids.slice(0, FEW).map(id => ActivitiesApi.getById.call(id)))
  const names = works.flatMap(work => {
    if (!work) return []
    const field = Fields.findOne(work.land_areas?.[0]?.land_area_id ?? '')?.name
    const kind = getActivityTypeLabel(work.activity_type)
    return [[kind, formatDatesFromToShort(work.from_date, work.to_date), field].filter(Boolean).join(' ')]
  })
  feedback('activities.bulk.skipped', time, { count: ids.length, names: names.join(', ') })
}
