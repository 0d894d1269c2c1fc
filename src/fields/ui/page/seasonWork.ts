import { computed, ref, watch } from 'vue'
import { type Activity, Activities, ActivitiesApi } from '../../../activities/data/activities.ts'
import { genFilterQuery } from '../../../activities/data/filterQuery.ts'
import type { ActivityFilter } from '../../../activities/data/schemas/filters.ts'
import { ActivityFilters } from '../../../activities/data/tables/activityFilters.ts'
import { instantAt, yearOf } from '../../../core/data/clock.ts'
import { endOfDay } from '../../../core/data/dates.ts'
import { hasPage, useSubscription } from '../../../platform/browser.ts'
import type { FieldCrop } from '../../data/cropRecords.ts'

/** A time on the field: that of a crop, or a year. */
export interface Period {
  from: Date
  to?: Date | null | undefined
}

const newestFirst = { from_date: -1, to_date: -1 } as const

/**
 * The time of land on which no crop is entered: its year, and what was done before that since the last one left. A meadow may
 * never have had any.
 */
export function withoutCrop(crops: readonly Pick<FieldCrop, 'valid_to'>[], day: Date): Period {
  const ends = crops.flatMap(({ valid_to }) => (valid_to && valid_to < day ? valid_to.getTime() : []))
  const [first, last] = [instantAt(yearOf(day), 1), instantAt(yearOf(day), 12, 31)]
  return { from: new Date(Math.min(first.getTime(), Math.max(0, ...ends))), to: endOfDay(last) }
}

/** Up to a chosen day: within the season, or all that was done before it began where the day lies before that. */
export function upTo({ from, to }: Period, chosen: Date | null | undefined): Partial<Period> {
  if (!chosen) return { from, to }
  if (chosen < from) return { to: chosen }
  return { from, to: to && to < chosen ? to : chosen }
}

/** Work as the page asks for it. What a machine's track only proposes is nobody's work yet. */
export const workOn = (fieldIds: readonly string[], { from, to }: Partial<Period>): ActivityFilter => ({
  activityFields: [...fieldIds],
  activityConfirmed: ActivityFilters.CONFIRMED,
  sort: newestFirst,
  from,
  to: to ?? undefined,
})

/** Follows work on fields, the latest first. */
export function useWork(asked: () => ActivityFilter) {
  const list = useSubscription(ActivitiesApi.PUB.LIST_FILTERED, () => [asked()])
  const works = computed<Activity[]>(() =>
    Activities.find(genFilterQuery(asked()), { sort: newestFirst, limit: asked().limit ?? 0 }).fetch(),
  )
  return {
    works,
    get state() {
      return { ready: list.ready(), failure: list.refused() }
    },
  }
}

/** Grass stays for many years, so what was done on it is followed by pieces. */
export function useWorkByPieces(asked: () => ActivityFilter) {
  const STEP = 30
  const limit = ref(STEP)
  watch(
    () => asked().from?.getTime(),
    () => (limit.value = STEP),
  )
  const work = useWork(() => ({ ...asked(), limit: limit.value }))
  return Object.assign(work, {
    hasMore: computed(() => work.works.value.length >= limit.value),
    more: () => (limit.value += STEP),
  })
}

/** Where a click on a work's input or output leads: to its place in the list, or to its record. */
export const workPage = (id: string) =>
  hasPage('activities')
    ? { name: 'activities', query: { activity_id: id } }
    : { name: 'activities.edit', params: { id } }
