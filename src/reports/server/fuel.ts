/*
 * Turns a farm's recorded works into its fuel report and answers two API calls with it. The
 * request's filters become selectors, machineBook makes rows of the works that match, and fuelBook
 * splits these by whether they have a machine. Rows with one go through fuelResult and
 * worksAtOnce, while the others are only summed up beside them. wholeBook then derives the tax and
 * brief reports from that one report, so the three agree.
 */
import { ActivityFilters, type Activity } from '../../activities/data/activities.ts'
import { all, genFilterQuery, picked } from '../../activities/data/filterQuery.ts'
import { typeQuestions } from '../../activities/data/typesOfWork.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/fertilizers.ts'
import { ownFirmNamed, ownFirms } from '../../fields/data/ownFirms.ts'
import { Machines } from '../../machines/data/machines.ts'
import { ownedWhere, type Selector } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import {
  calculateBriefReport,
  type FuelBook,
  type FuelBookAsked,
  FuelReportApi,
  type FuelReportResult,
  type FuelReportRow,
  fuelResult,
} from '../data/fuel.ts'
import { calculateTaxReport } from '../data/fuelRefund.ts'
import { overviewOf } from '../data/overview.ts'
import { worksAtOnce } from '../data/worksAtOnce.ts'
import { machineBook } from './machinesWork.ts'

const { GROUP, ALL_TYPES, ONLY_TRANSPORTS } = ActivityFilters
const DRIVE = ActivityType.TRANSPORT

/** Whoever writes a work down may say that it belongs to the fuel book or not; that goes before its type. */
function worksAsked({ activityTypes, activityGroup, showTransports }: FuelBookAsked): Selector {
  // `$ne: true` also matches works without the flag, so only an explicit true leaves a work out.
  const counted = { not_included_in_fuel_report: { $ne: true } }
  // Returning before ofType matters: otherwise a work of another type whose flag is false would
  // come in among the transports.
  if (showTransports === ONLY_TRANSPORTS) return { ...counted, activity_type: DRIVE }
  // An explicit false lets a work in whatever its type. With the animal group asked for, a plant
  // work flagged false still counts, and one without a flag doesn't.
  const ofType = (types: Selector) => ({ $or: [{ not_included_in_fuel_report: false }, { activity_type: types }] })
  const animals = typeQuestions.getAllAnimalActivityTypes()
  if (activityGroup === GROUP.ANIMALS) return { ...counted, ...ofType({ $in: animals }) }
  if (activityGroup === GROUP.PLANTS) return { ...counted, ...ofType({ $nin: animals }) }
  // When nothing or just ALL_TYPES was picked, the list ends up empty. `$in: []` would match no
  // type at all, so all types but the scouting ones are asked for instead.
  const chosen = picked(activityTypes).filter(type => type !== ALL_TYPES)
  return { ...counted, ...ofType(chosen.length ? { $in: chosen } : { $nin: [...ActivityType.SCOUTS] }) }
}

/** An attribute belongs to works or to machines, and stands in the records of those alone. */
function withAttributes(attributes: FuelBookAsked['customAttributes']): Selector[] {
  return Object.entries(attributes ?? {}).map(([id, value]) => {
    const has = genFilterQuery({ customAttributes: { [id]: value }, showTransportsFilter: true })
    const machines = Machines.find(ownedWhere(has), { fields: { _id: 1 } }).frozen()
    return { $or: [has, { machine_id: { $in: machines.map(machine => machine._id) } }] }
  })
}

export async function fuelBook(
  asked: FuelBookAsked,
  { ofWholeFarm = false, withCustomersLand = false } = {},
): Promise<FuelReportResult> {
  const forced = typeQuestions.getForced()
  const fertilizers = new Map<string, string | undefined>()
  const kindOf = ({ inputs }: Activity) => {
    const id = inputs?.find(input => input.input_type === 'fertilizer')?.input_id
    if (!id) return undefined
    // The map is asked with `has`, not by its value, so a fertilizer that isn't found is
    // remembered as undefined and not looked up again for each work.
    if (!fertilizers.has(id)) fertilizers.set(id, EagriFertilizersNitro.findOne(ownedWhere({ _id: id }, true))?.MD)
    return fertilizers.get(id)
  }
  // nobody knows which of several firms a work without land was for
  const isOfFirm = !!ownFirmNamed(asked.customer)
  const isLivestock = new Set(typeQuestions.getAllAnimalActivityTypes())
  const rows = await machineBook<FuelReportRow>(asked, {
    which: all(worksAsked(asked), ...withAttributes(asked.customAttributes)),
    drivers: asked.driverIds,
    withCustomersLand,
    ofWholeFarm,
    tellsMachineless: true,
    staysLandless: ({ activity_type: type = '', not_included_in_fuel_report: leftOut }) =>
      !isOfFirm && (leftOut === false || forced.has(type) || (type === DRIVE && !!asked.showTransports)),
    rowOf: ({ row, activity }) => ({
      ...row,
      isLivestockActivity: isLivestock.has(activity.activity_type ?? ''),
      ...(activity.activity_type === ActivityType.FERTILIZING && { fertilizer_type: kindOf(activity) }),
    }),
  })
  // A work may have several rows, so works are counted by distinct id while litres are added row
  // by row. Three rows of one work with 10, 5 and 5 litres give 1 work and 20 litres.
  const others = rows.filter(row => !row.machine_id)
  const withoutMachine = {
    works: new Set(others.map(row => row.activity_id)).size,
    litres: others.reduce((sum, row) => sum + row.fuel_consumed, 0),
  }
  const ofMachines = rows.filter(row => row.machine_id)
  return { ...fuelResult(ofMachines), withoutMachine, atOnce: worksAtOnce(ofMachines) }
}

async function wholeBook(asked: FuelBookAsked): Promise<FuelBook> {
  const report = await fuelBook(asked)
  const chosen = ownFirmNamed(asked.customer)
  return {
    report,
    taxReport: calculateTaxReport(report, asked.to ?? new Date()),
    briefReport: calculateBriefReport(report),
    claimants: (chosen ? [chosen] : ownFirms()).map(({ name }) => name),
  }
}
answer(FuelReportApi.getReport, wholeBook)
answer(FuelReportApi.getOverview, async asked => {
  const book = await wholeBook(asked)
  const { report } = book.report
  // The second, wider search runs only if the first found no rows. The answer is still the empty
  // book; the flag alone tells that customers' land has some.
  if (!report.length && (await fuelBook(asked, { withCustomersLand: true })).report.length)
    return { answer: book, isForCustomers: true }
  return overviewOf(book, report, { ...book, report: { ...book.report, report: [] } }, row => ({
    hectares: row.coveredAreaHa ?? 0,
    litres: row.fuel_consumed,
  }))
})
