/*
 * Answers two questions about the work of machines, the full report and its overview, from one and
 * the same book. The filters become a condition on the kinds of work, `machineBook` finds the
 * works and calls back for each row, and the callback adds names, dose, shares of time and money
 * and an address. The finished rows are then summed up, and the overview is made from that result,
 * so both answers rest on the same rows.
 */
import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { ActivityFilters, type Activity } from '../../activities/data/activities.ts'
import { all, picked } from '../../activities/data/filterQuery.ts'
import { typeQuestions } from '../../activities/data/typesOfWork.ts'
import { formatDurationDayDiff } from '../../core/data/formatting.ts'
import { round } from '../../core/data/numbers.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Units } from '../../core/data/units.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { companiesOf } from '../../eagri/data/portal/portalAccounts.ts'
import { MImplements } from '../../machines/data/implements.ts'
import { ownedWhere, type Selector } from '../../platform/data.ts'
import { answer, settings } from '../../platform/server.ts'
import {
  type MachinesAsked,
  MachinesReportApi,
  machinesResult,
  type MachinesReportResult,
  type MachinesReportRow,
} from '../data/machines.ts'
import type { MachineBookAsked } from '../data/machinesFilters.ts'
import { type MachineRow, amountOnField } from '../data/machinesRows.ts'
import { overviewOf } from '../data/overview.ts'
import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { machineBook } from './machinesWork.ts'

const { GROUP, ALL_TYPES, ONLY_TRANSPORTS } = ActivityFilters
const DRIVE = ActivityType.TRANSPORT

/** A group adds its kinds of work to the chosen ones; drives are listed when they are asked for. */
function worksAsked({ activityTypes, activityGroup, showTransports }: MachineBookAsked): Selector {
  // This has to come before the other questions: the value is a text that counts as true, and it
  // overrules chosen kinds and groups.
  if (showTransports === ONLY_TRANSPORTS) return { activity_type: DRIVE }
  const chosen = picked(activityTypes).filter(type => type !== ALL_TYPES)
  // Drives join a choice that was made. If they were added to an empty one, asking to see drives
  // too would leave nothing but drives. A kind named twice does no harm within `$in`.
  const types = [
    ...chosen,
    ...(chosen.length && showTransports ? [DRIVE] : []),
    ...(activityGroup === GROUP.ANIMALS ? typeQuestions.getAllAnimalActivityTypes() : []),
    ...(activityGroup === GROUP.PLANTS ? typeQuestions.getAllPlantsActivityTypes() : []),
  ]
  // An empty `$in` would match no work at all, so without kinds that condition is left out. The
  // second one holds even against a chosen drive: `transport` without `showTransports` finds
  // nothing.
  return all(
    types.length > 0 && { activity_type: { $in: types } },
    !showTransports && { activity_type: { $ne: DRIVE } },
  )
}

/** Names of people, firms and implements, each looked up once. */
function namesOnFarm() {
  const branches = new Map(companiesOf(ownerOfFarm()).map(({ _id = '', name }) => [_id, name]))
  // Ids that aren't among the farm's implements are dropped from the joined names, leaving no gap
  // or stray comma.
  const implementsOf = new Map(
    MImplements.find(ownedWhere())
      .frozen()
      .map(({ _id, name }) => [_id, name]),
  )
  // Filled as rows ask for drivers, as one driver may stand in very many of them. A work without a
  // driver is kept under the empty id and needs no search.
  const people = new Map<string, Pick<MachinesReportRow, 'driver' | 'driver_company_branch'>>()
  return {
    branch: (id = '') => branches.get(id),
    implements: (ids: readonly string[] = []) => ids.flatMap(id => implementsOf.get(id) ?? []).join(', '),
    driver(id = '') {
      const known = people.get(id)
      if (known) return known
      const user = id ? Users.findOne(id) : undefined
      const driver_company_branch = branches.get(user?.profile?.company_branch_id ?? '')
      const found = { driver: getUserName(user), driver_company_branch }
      people.set(id, found)
      return found
    },
  }
}

/** What was spread, sown or sprayed on a hectare; several products have no common amount. */
function doseOf(activity: Activity): Pick<MachineRow, 'amount' | 'amount_unit'> {
  // Inputs without a dose or a unit are passed over first, so one dosed product beside an undosed
  // one still has its amount.
  const [input, ...others] = activity.inputs?.filter(({ dose, dose_unit }) => dose && dose_unit) ?? []
  if (!input || others.length) return {}
  // Divided by all hectares of the work, not by those of the row: 1000 kg on fields of 3, 1 and 1
  // ha are 200 kg/ha in each row.
  const { dose, dose_unit } = Units.transformToRelative(
    input.dose!,
    input.dose_unit!,
    computeActivityCompleteArea(activity),
  )
  return { amount: round(dose, 4), amount_unit: dose_unit }
}

/** What of the work's time, fuel and money falls to the row: whoever adds up a column gets what was spent. */
function sharesOfRow(row: MachineRow, activity: Activity) {
  // Shares are made in counts of the smallest unit and turned back afterwards. 100.01 is 10001
  // hundredths, which fields of 3, 1 and 1 ha get as 6001, 2000 and 2000. A row without a field
  // stands for the whole work and keeps the amount as it is.
  const share = (amount: number, smallest: number) =>
    row.fieldId ? amountOnField(activity, row.fieldId, amount / smallest) * smallest : amount
  // Multiplying by 0.01 leaves a trace in the last digits, which the rounding takes away. An
  // amount that nobody wrote down counts as 0.
  const hundredths = (amount = 0) => round(share(amount, 0.01), 2)
  // Seconds, shared out in whole minutes.
  const duration = share(row.duration, 60)
  const { fuel, fuel_input, price = 0, price_vat = 0 } = activity
  // The two fuel values stay undefined where none was written down, while repairs and price become
  // 0.
  return {
    duration,
    formattedDuration: formatDurationDayDiff(duration),
    machine_repair_price: hundredths(activity.machine_repair_price),
    machine_repair_hours: hundredths(activity.machine_repair_hours),
    fuel_real_consumed: fuel?.real_consumed && hundredths(fuel.real_consumed),
    fuel_input: fuel_input && hundredths(fuel_input),
    sum_price: hundredths(price * (1 + price_vat / 100)),
  }
}

/** Work that a GPS unit has told of opens with its track, any other as it was written down. */
const addressOf = ({ _id, first_record_id }: Activity) =>
  `${settings.rootUrl}/aktivity/?${first_record_id ? 'zaznam' : 'activity_id'}=${_id}`

async function wholeBook(asked: MachinesAsked): Promise<MachinesReportResult> {
  // Made once for the whole book, because it loads all firms and implements of the farm.
  const names = namesOnFarm()
  const rows = await machineBook<MachinesReportRow>(asked, {
    which: worksAsked(asked),
    drivers: asked.driversIds,
    withCustomersLand: true,
    // Such a work can't be shown to belong to a customer, so it stays just while none is chosen.
    staysLandless: () => !picked(asked.customer).length,
    // For a chosen crop or part of a field, `activity` is a copy in which the field's hectares are
    // split in two. Their sum is unchanged, so dose and shares are still reckoned from the whole
    // work.
    rowOf({ row, activity, machine, field }) {
      const { fuel_input_place, mth_start, mth_end } = activity
      const land = field && activity.land_areas?.find(area => area.land_area_id === field._id)
      // The order matters: `row` comes first, and the shares and the area noted in the work
      // replace what it holds under the same names.
      return {
        ...row,
        ...(field && doseOf(activity)),
        ...sharesOfRow(row, activity),
        ...(land && { fullAreaHa: land.full_area ?? row.coveredAreaHa ?? 0 }),
        machine_company_branch: names.branch(machine.company_branch_id),
        ...names.driver(activity.driver_id),
        implement_name: names.implements(activity.implements),
        fuel_real_unit: Units.L.value,
        fuel_input_place,
        mth_start,
        mth_end,
        machine_repair_note: activity.machine_repair_note,
        activity_record_url: addressOf(activity),
      }
    },
  })
  return machinesResult(rows)
}
answer(MachinesReportApi.getReport, async asked => ({
  report: await wholeBook(asked),
  taxReport: null,
  briefReport: null,
}))
answer(MachinesReportApi.getOverview, async asked => {
  const book = await wholeBook(asked)
  // The rows go in separately, and the book beside them has an empty list, keeping its other
  // parts. Durations are in seconds, hence the division.
  return overviewOf(book, book.report, { ...book, report: [] }, row => ({
    minutes: row.duration / 60,
    kilometres: row.trueDistance,
    litres: row.fuel_consumed,
  }))
})
