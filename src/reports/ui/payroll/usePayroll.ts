import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { useAnswer } from '../../../platform/browser.ts'
import { copy, t } from '../../../platform/data.ts'
import { workFilters } from '../../../widgets/data/filterList.ts'
import { getDateByPresetDate } from '../../../widgets/data/presets.ts'
import { feedback, type Filters } from '../../../widgets/offers.ts'
import { EkosoftApi, EkosoftExportApi, type EkosoftExportRow } from '../../data/payroll.ts'
import { checkErrors, payrollCsv } from '../../data/payrollColumns.ts'

/** A period that is being chosen changes several times. */
const PAUSE = 500
/** The toolbar's switch for choosing lines. */
export const SELECTING = 7

const thisMonth = (): Filters => ({
  presetDate: 'current-month',
  ...getDateByPresetDate('current-month'),
  ...workFilters.driver.values,
})

/** The lines of a month, which of them are exported, and the file that they make. */
export function usePayroll() {
  const defaultFilters = thisMonth()
  const filters = ref<Filters>(copy(defaultFilters))
  const period = computed(() => {
    const { dateFrom, dateTo } = filters.value as { dateFrom?: Date | null; dateTo?: Date | null }
    return dateFrom && dateTo ? { from: startOfDay(dateFrom), to: endOfDay(dateTo) } : undefined
  })
  const driver = computed(() => {
    const chosen = filters.value.driver as string | null | undefined
    return chosen && chosen !== workFilters.driver.values.driver ? chosen : undefined
  })

  const asked = shallowRef<{ dateFrom: Date; dateTo: Date; driver?: string }>()
  const answer = useAnswer(() => asked.value && askLines(asked.value))
  const isWaiting = ref(false)
  let waiting: ReturnType<typeof setTimeout> | undefined
  function load() {
    clearTimeout(waiting)
    isWaiting.value = true
    waiting = setTimeout(() => {
      isWaiting.value = false
      const { from, to } = period.value ?? {}
      asked.value = from && to && { dateFrom: from, dateTo: to, ...(driver.value && { driver: driver.value }) }
    }, PAUSE)
  }
  onScopeDispose(() => clearTimeout(waiting))
  watch(filters, load)
  watch(
    () => answer.state.failure,
    failure => failure && feedback('packages.ui-reports.pages.EkosoftExportPage.feedback.notLoaded', 5000),
  )

  const items = computed(() => answer.value?.rows ?? [])
  /** Whether the lines are those of the chosen period: no others may be exported under its name. */
  const isCurrent = computed(() => answer.state.ready && !isWaiting.value)

  const exportAll = ref(false)
  const buttonsState = ref<readonly number[]>([])
  const isSelecting = computed(() => buttonsState.value.includes(SELECTING))
  const selectedIds = ref<readonly string[]>([])
  /** As they are now, in the order in which they were chosen. */
  const selected = computed({
    get: () => selectedIds.value.flatMap(id => items.value.find(({ _id }) => _id === id) ?? []),
    set: (rows: readonly EkosoftExportRow[]) => (selectedIds.value = rows.map(({ _id }) => _id)),
  })
  const exportedItems = computed(() => {
    if (isSelecting.value) return selected.value
    return exportAll.value ? items.value : items.value.filter(({ exported }) => !exported)
  })
  const faulty = computed(() => exportedItems.value.filter(row => checkErrors(row).length))

  /** Exported lines that no longer agree with their work, whichever month is shown. */
  const unsettled = computed(() => answer.value?.unsettled ?? [])
  /** Works of the period that no wage counts before somebody has confirmed them. */
  const unconfirmed = computed(() => answer.value?.unconfirmed ?? 0)
  /** Chooses what can go now; the others stay here as they are. */
  function leaveOutFaulty() {
    selected.value = exportedItems.value.filter(row => !checkErrors(row).length)
    if (!isSelecting.value) buttonsState.value = [...buttonsState.value, SELECTING]
  }

  const isExporting = ref(false)
  /** The lines are marked before their file is here: with the window it would be lost. */
  const askBeforeLeaving = (event: BeforeUnloadEvent) => void (isExporting.value && event.preventDefault())
  addEventListener('beforeunload', askBeforeLeaving)
  onScopeDispose(() => removeEventListener('beforeunload', askBeforeLeaving))

  /** Only what the server has marked stands in the file, as it was marked: the next one has the rest. */
  async function getCsvData(): Promise<string> {
    isExporting.value = true
    try {
      const { exported, refused, reason } = await EkosoftExportApi.markActivitiesAsExported.call(
        exportedItems.value.map(({ _id, version }) => ({ activity_id: _id, version })),
      )
      if (refused) feedback('reports.payroll.notAllExported', 10_000, { count: refused, reason: t(reason ?? '') })
      return payrollCsv(exported)
    } finally {
      load()
      // the button writes the file once it has this answer
      setTimeout(() => (isExporting.value = false), PAUSE)
    }
  }

  const recounting = ref(false)
  async function recount() {
    if (!period.value) return
    recounting.value = true
    try {
      await EkosoftApi.recount.call({ ...period.value, users: driver.value ? [driver.value] : [] })
      load()
      feedback('packages.ui-reports.pages.EkosoftExportPage.feedback.recountCompleted')
    } catch (failure) {
      console.error(failure)
      feedback('packages.ui-reports.pages.EkosoftExportPage.feedback.recountFailed', 5000)
    } finally {
      recounting.value = false
    }
  }

  return {
    defaultFilters,
    filters,
    period,
    driver,
    load,
    answer,
    items,
    isCurrent,
    exportAll,
    buttonsState,
    isSelecting,
    selected,
    exportedItems,
    faulty,
    unsettled,
    unconfirmed,
    leaveOutFaulty,
    getCsvData,
    recounting,
    recount,
  }
}

async function askLines(asked: Parameters<typeof EkosoftExportApi.export.call>[0]) {
  const rows = await EkosoftExportApi.export.call(asked)
  const { dateFrom: from, dateTo: to } = asked
  const unconfirmed = await EkosoftExportApi.unconfirmed.call({ from, to })
  // the server has just looked which of them still don't agree
  return { rows, unconfirmed, unsettled: await EkosoftExportApi.unsettled.call() }
}
