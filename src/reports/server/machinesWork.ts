import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all, live, onFields, picked } from '../../activities/data/filterQuery.ts'
import { chosen, confirmed, notPlanned } from '../../activities/data/finderQueries.ts'
import { visible } from '../../activities/data/rights.ts'
import { typeQuestions } from '../../activities/data/typesOfWork.ts'
import { ActivitySystemTypes, UserActivities } from '../../activities/data/userActivities.ts'
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { FieldCrops } from '../../fields/data/cropRecords.ts'
import { type Field, Fields } from '../../fields/data/fieldRecords.ts'
import { type Machine, Machines } from '../../machines/data/machines.ts'
import { currentCaller, owned, ownedWhere, type Selector } from '../../platform/data.ts'
import { type AreasOnDay, areasOnDay } from '../data/areas.ts'
import { isDrive } from '../data/fuelWork.ts'
import type { MachineBookAsked } from '../data/machinesFilters.ts'
import { type MachineRow, machineRow } from '../data/machinesRows.ts'

interface Worked {
  row: MachineRow
  activity: Activity
  machine: Machine
  /** Of a work that is told by fields. */
  field: Readonly<Field> | undefined
}

interface Book<Row> {
  /** The kinds of work that stand in it. */
  which: Selector
  drivers: readonly string[] | undefined
  /** Work on the land of customers stands in their own fuel books. */
  withCustomersLand: boolean
  /** A claim is the farm's, also when the caller may see but a part of its works. */
  ofWholeFarm?: boolean
  /** Whether a work that names no land stays when some customer's was asked for. */
  staysLandless(activity: Activity): boolean
  rowOf(worked: Worked): Row
}

/** Confirmed works of the farm's machines in their order: a row for each field, or one where it isn't told by fields. */
export function machineBook<Row>(asked: MachineBookAsked, book: Book<Row>): Row[] {
  const { from, to, fieldIds, cropNames } = asked
  const period = { ...(from && { $gte: startOfDay(from) }), ...(to && { $lte: endOfDay(to) }) }
  const query = all(
    ...[live, confirmed, notPlanned, book.which],
    (from ?? to) && { from_date: period },
    !!fieldIds?.length && onFields(fieldIds),
    chosen({
      ...{ department: asked.department, drivers: book.drivers, machine: asked.machineId, machines: asked.machinesIds },
      inputs: asked.inputItems?.flatMap(({ _id }) => (_id ? { _id } : [])),
    }),
  )
  const works = Activities.find(book.ofWholeFarm ? all(ownedWhere(), query) : visible(query), {
    sort: { from_date: 1 },
  }).frozen()
  // also those that have been sold since
  const machines = new Map(
    Machines.find(ownedWhere())
      .frozen()
      .map(machine => [machine._id, machine]),
  )
  const fields = fieldsOf(works)
  const areas: AreasOnDay = areasOnDay([...fields.values()])
  const isWhole = toldAsWhole()

  const isAsked = landAsked(asked, book.withCustomersLand)
  const units = typeQuestions.getUnits()
  return works.flatMap(work => {
    // where nobody wrote down any fuel, the kind of work says how it would be told
    const unit = !work.fuel && units.get(work.activity_type ?? '')
    const activity = unit ? { ...work, fuel: { unit, consumed: 0 } } : work
    const machine = machines.get(activity.machine_id ?? '')
    if (!machine) return []
    const ids = [...new Set(activity.land_areas?.map(area => area.land_area_id))]
    if (cropNames?.length && !grew(cropNames, activity, ids)) return []
    const row = (field?: Readonly<Field>) =>
      book.rowOf({ row: machineRow(activity, machine, field, areas), activity, machine, field })
    const land = ids.flatMap(id => fields.get(id) ?? [])
    if (!ids.length) return !asked.customer || book.staysLandless(activity) ? [row()] : []
    if (!isWhole(activity)) return land.filter(isAsked).map(row)
    return !picked(asked.customer).length || land.some(isAsked) ? [row()] : []
  })
}

/** A work may name the land of several; each book has only the rows that are its own. */
function landAsked({ fieldIds, customer, eagriUserId }: MachineBookAsked, withCustomersLand: boolean) {
  const [name] = picked(customer)
  return ({ _id, land_area }: Readonly<Field>): boolean =>
    (!fieldIds?.length || fieldIds.includes(_id)) &&
    (!name || land_area?.UZIVATEL?.OBCHODNIJMENO === name) &&
    (eagriUserId ? land_area?.UZIVATEL?.IDUZIVATELE === eagriUserId : withCustomersLand || land_area?.customer !== 1)
}

function fieldsOf(works: readonly Activity[]): Map<string, Readonly<Field>> {
  const ids = new Set(works.flatMap(({ land_areas }) => land_areas?.map(area => area.land_area_id) ?? []))
  return new Map(
    Fields.find(owned([...ids]))
      .frozen()
      .map(field => [field._id, field]),
  )
}

/** Drives, and the farm's own kinds of work that belong neither to fields nor to animals. */
function toldAsWhole(): (activity: Activity) => boolean {
  const { GENERAL } = ActivitySystemTypes.TYPE
  const general = new Set(UserActivities.ofUser().flatMap(own => (own.system_type === GENERAL ? own.type_id : [])))
  return activity => isDrive(activity) || general.has(activity.activity_type ?? '')
}

const grew = (names: readonly string[], { from_date }: Activity, fieldIds: readonly string[]) =>
  FieldCrops.findOneByCropNamesAndValidInAndLandAreaIds(names, from_date, fieldIds, currentCaller().user)
