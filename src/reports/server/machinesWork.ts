import type { Activity } from '../../activities/data/activities.ts'
import { all, live, onFields, picked } from '../../activities/data/filterQuery.ts'
import { chosen, confirmed, notPlanned } from '../../activities/data/finderQueries.ts'
import { visible } from '../../activities/data/rights.ts'
import { typeQuestions } from '../../activities/data/typesOfWork.ts'
import { ActivitySystemTypes, UserActivities } from '../../activities/data/userActivities.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import type { Harvest } from '../../crops/data/harvests.ts'
import { type Field, Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { landUserAsked, ownFirmNamed } from '../../fields/data/ownFirms.ts'
import { withFormerLand } from '../../fields/data/lineage.ts'
import { type Machine, Machines } from '../../machines/data/machines.ts'
import { currentCaller, ownedWhere, type Selector } from '../../platform/data.ts'
import { type AreasOnDay, areasOnDay } from '../data/areas.ts'
import { isDrive } from '../data/fuelWork.ts'
import type { MachineBookAsked } from '../data/machinesFilters.ts'
import { type MachineRow, machineRow } from '../data/machinesRows.ts'
import { countsHere } from '../data/activitiesUnderCrops.ts'
import { periodOf, untilToday } from '../data/periods.ts'
import { shareAsked } from './formerLand.ts'
import { inPortions } from './activitiesByMonth.ts'
import { historyOf } from './landHistory.ts'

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
  /** Works that have burned fuel get a row without a machine where they name none. */
  tellsMachineless?: boolean
  /** Whether a work that names no land stays when some customer's was asked for. */
  staysLandless(activity: Activity): boolean
  rowOf(worked: Worked): Row
}

/** Confirmed works of the farm's machines in their order: a row for each field, or one where it isn't told by fields. */
export async function machineBook<Row>(filters: MachineBookAsked, book: Book<Row>): Promise<Row[]> {
  currentCaller().unblock() // whoever waits for a book of many years looks at something else
  const { cropNames } = filters
  // what was done on the land of a chosen field before that was one is its work too
  const shares = filters.fieldIds?.length ? withFormerLand(filters.fieldIds) : undefined
  const fieldIds = shares && [...shares.keys()]
  const asked = { ...filters, fieldIds }
  const query = all(
    live,
    confirmed,
    notPlanned,
    book.which,
    !!fieldIds && onFields(fieldIds),
    chosen({
      department: asked.department,
      drivers: book.drivers,
      machine: asked.machineId,
      machines: asked.machinesIds,
      inputs: asked.inputItems?.flatMap(({ _id }) => (_id ? { _id } : [])),
    }),
  )
  const which = book.ofWholeFarm ? all(ownedWhere(), query) : visible(query)
  const time = periodOf(filters)
  // also those that have been sold since
  const machines = byId(Machines.find(ownedWhere()).frozen())
  const fields = byId(Fields.find(ownedWhere(), withoutOutline).frozen())
  const areas: AreasOnDay = areasOnDay([...fields.values()])
  const isWhole = toldAsWhole()
  const onCrops = cropNames?.length ? await sharesOfCrops(filters, [...fields.values()], time, book.which) : undefined
  const shareOn = (work: Activity, fieldId: string) => (onCrops ? onCrops(work, fieldId) : (shares?.get(fieldId) ?? 1))
  const isLandAsked = landAsked(asked, book.withCustomersLand)
  const units = typeQuestions.getUnits()
  const ofOwnFirm = !!ownFirmNamed(asked.customer)

  function rowsOf(work: Activity): Row[] {
    // where nobody wrote down any fuel, the kind of work says how it would be told
    const unit = !work.fuel && units.get(work.activity_type ?? '')
    const activity = unit ? { ...work, fuel: { unit, consumed: 0 } } : work
    const isTold = book.tellsMachineless && !!Fuel.getFuelTaken(activity)
    const machine = machines.get(activity.machine_id ?? '') ?? (isTold ? NO_MACHINE : undefined)
    if (!machine) return []
    const ids = [...new Set(activity.land_areas?.map(area => area.land_area_id))]
    if (onCrops && !ids.some(id => onCrops(work, id))) return []
    function row(field?: Readonly<Field>): Row {
      const share = field ? shareOn(work, field._id) : 1
      const own = field && share < ALL ? onShareOf(activity, field._id, share) : activity
      return book.rowOf({ row: machineRow(own, machine!, field, areas), activity: own, machine: machine!, field })
    }
    const land = ids.flatMap(id => fields.get(id) ?? [])
    const isAsked = (field: Readonly<Field>) => isLandAsked(field, work.from_date) && shareOn(work, field._id) > 0
    if (!ids.length) return !asked.customer || book.staysLandless(activity) ? [row()] : []
    // a drive is told as one, but whoever chose crops, fields or one of several own firms gets their share of it
    const isShared = (!!onCrops || !!shares || ofOwnFirm) && computeActivityCompleteArea(activity) > 0
    if (!isWhole(activity) || isShared) return land.filter(isAsked).map(row)
    // without hectares it can't be shared out, and two firms must not both claim its fuel
    const claimed = ofOwnFirm ? land.slice(0, 1) : land
    return !picked(asked.customer).length || claimed.some(isAsked) ? [row()] : []
  }
  const rows: Row[] = []
  for await (const portion of inPortions(which, time)) for (const work of portion) rows.push(...rowsOf(work))
  return rows
}

const NO_MACHINE = { _id: '', name: '' } as Machine

const byId = <D extends { _id: string }>(documents: readonly D[]) => new Map(documents.map(each => [each._id, each]))

/** A work may name the land of several; each book has only the rows that were its own on that day. */
function landAsked({ fieldIds, customer, eagriUserId }: MachineBookAsked, withCustomersLand: boolean) {
  const user = landUserAsked(picked(customer)[0], eagriUserId)
  return (field: Readonly<Field>, at: Date): boolean =>
    (!fieldIds?.length || fieldIds.includes(field._id)) &&
    (!user || user.had(field, at)) &&
    (!!eagriUserId || withCustomersLand || field.land_area?.customer !== 1)
}

/** Drives, and the farm's own kinds of work that belong neither to fields nor to animals. */
function toldAsWhole(): (activity: Activity) => boolean {
  const { GENERAL } = ActivitySystemTypes.TYPE
  const general = new Set(UserActivities.ofUser().flatMap(own => (own.system_type === GENERAL ? own.type_id : [])))
  return activity => isDrive(activity) || general.has(activity.activity_type ?? '')
}

/** Fractions leave a trace of what is missing. */
const ALL = 1 - 1e-9

/** The work as it was on a part of the field; the rest of its hectares keep their share of time, fuel and money. */
function onShareOf(activity: Activity, fieldId: string, share: number): Activity {
  const scaled = (area: NonNullable<Activity['land_areas']>[number], part: number) => ({
    ...area,
    ...(area.covered_area && { covered_area: area.covered_area * part }),
    ...(area.full_area && { full_area: area.full_area * part }),
  })
  const land_areas = activity.land_areas?.flatMap(area =>
    area.land_area_id === fieldId ? [scaled(area, share), { ...scaled(area, 1 - share), land_area_id: '' }] : area,
  )
  return { ...activity, ...(land_areas && { land_areas }) }
}

/** How much of a work on a field was for the chosen crops of the chosen fields, as the record books of crops tell it. */
async function sharesOfCrops(
  { cropNames = [], fieldIds }: MachineBookAsked,
  fields: readonly Readonly<Field>[],
  time: Harvest,
  which: Selector,
): Promise<(work: Activity, fieldId: string) => number> {
  const asked = new Set(cropNames.map(name => name.toLowerCase()))
  const found = new Map<string, number>()
  const { lineage, standsOn } = await historyOf(fields, untilToday(time), which)
  const shareOf = shareAsked(fieldIds, lineage)
  for (const { _id } of lineage.fields)
    for (const { growing, works: standings } of standsOn(_id))
      if (asked.has(growing.crop.crop_name?.toLowerCase() ?? ''))
        for (const standing of standings.filter(countsHere)) {
          const id = `${standing.activity._id} ${standing.land._id}`
          found.set(id, (found.get(id) ?? 0) + standing.left * shareOf(standing))
        }
  return (work, fieldId) => found.get(`${work._id} ${fieldId}`) ?? 0
}
