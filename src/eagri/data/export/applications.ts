/*
 * Turns a list of works into rows of one field with one crop each, holding the applications made
 * there, together with the reasons why something can't be reported. `exportOf` takes the works by
 * date, drops those with a fault of their own, works out the products once for a work and then
 * makes an application for each of its fields. An application with a fault still stands in its
 * row, marked, and its id goes into `kept`. `reported` flattens such rows into single
 * applications, under ids made of work and field.
 */
import type { Activity } from '../../../activities/data/activities.ts'
import { ApplicationTypes } from '../../../activities/data/tables/applicationTypes.ts'
import { getActivityTypeLabel } from '../../../activities/data/typeLooks.ts'
import { sortedInCzech } from '../../../core/data/czech.ts'
import { formatDateShort } from '../../../core/data/formatting.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { computeActivityCompleteArea } from '../../../core/data/workedArea.ts'
import type { Field } from '../../../fields/data/fieldRecords.ts'
import { t, textTable } from '../../../platform/data.ts'
import { getCoveredArea } from '../../../reports/data/areas.ts'
import type { Fertilizer } from '../codeLists/fertilizers.ts'
import type { Product } from '../codeLists/protections.ts'
import type { PFApplication, PFExport, PFExportError, PFExportRow } from './importerApi.ts'
import { usedFertilizer, usedProtection } from './products.ts'

/** Why a work can't be reported, or not on one of its fields. */
const fault = textTable('eagri.export.fault.', [
  'gone',
  'archived',
  'planned',
  'unconfirmed',
  'grazing',
  'nothing',
  'noField',
  'fieldGone',
  'customer',
  'block',
  'area',
])

type ReportedField = Readonly<Pick<Field, '_id' | 'name' | 'land_area'>>
/**
 * The id separates rows of the same field; the name is what the row shows.
 */
export interface CropOnField {
  id: string
  name: string
}

/** What the list of works leads to. */
export interface ExportLookUps {
  /**
   * Undefined is an answer that is reckoned with: the work's other fields are still handled, and
   * this one becomes the fault `fieldGone`.
   */
  field(id: string): ReportedField | undefined
  /** The crop that the record books count the work for; none where nothing grew. */
  crop(work: Readonly<Activity>, field: ReportedField): CropOnField | undefined
  fertilizer(id: string): Fertilizer | undefined
  /**
   * A `user_id` marks a farm's own product, which can't be reported.
   */
  protection(id: string): (Product & { _id: string; user_id?: string | undefined }) | undefined
  /** Works that count in this one now. */
  former(work: string): readonly string[]
}

export type Row = Omit<PFExportRow, 'version'>

/**
 * Either sign is enough, the type of the work or a single pasture among its inputs.
 */
const isGrazing = ({ activity_type, inputs }: Readonly<Activity>) =>
  activity_type === ActivityType.PASTURING || inputs?.some(({ input_type }) => input_type === 'pasture')

const isSpread = ({ inputs = [] }: Readonly<Activity>) =>
  inputs.some(({ input_type }) => input_type === 'fertilizer' || input_type === 'protection')

/**
 * Gives the first fault alone, so the order decides what the user reads: a plan without inputs is
 * called a plan, not a work that used nothing.
 */
function faultOfWork(work: Readonly<Activity>): string | undefined {
  const { planned, done, is_not_confirmed, land_areas } = work
  // A plan that has been done counts as a work like any other.
  if (planned && !done) return fault('planned')
  if (is_not_confirmed) return fault('unconfirmed')
  if (!isSpread(work)) return fault('nothing')
  return land_areas?.length ? undefined : fault('noField')
}

/**
 * The block comes before the area, so a field with neither is reported for its missing block.
 */
function faultOnField({ land_area }: ReportedField, hectares: number): string | undefined {
  if (!land_area?.IDDPB) return fault('block')
  return hectares ? undefined : fault('area')
}

/** What was put on the land, the same on all fields of the work. */
function productsOf(work: Readonly<Activity>, known: ExportLookUps) {
  // The area of the whole work, customers' fields included in what is handed over, because the
  // amount was written down for all of it. A share of the fields would make the dose per hectare
  // too high.
  const hectares = computeActivityCompleteArea(work)
  const ofType = (type: string) => (work.inputs ?? []).filter(input => input.input_type === type)
  const fertilizers = ofType('fertilizer').map(input =>
    usedFertilizer(input, hectares, known.fertilizer(input.input_id ?? '')),
  )
  const protections = ofType('protection').map(input =>
    usedProtection(input, hectares, known.protection(input.input_id ?? '')),
  )
  return {
    fertilizers: fertilizers.map(({ product }) => product),
    plant_protection: protections.map(({ product }) => product),
    faults: [...fertilizers, ...protections].flatMap(({ faults }) => faults),
  }
}

/**
 * A field without a name goes by its square and code, "660-1130 001"; `trim` removes the space
 * where one of them is missing.
 */
const nameOf = (field: ReportedField): string =>
  field.name || `${field.land_area?.CTVEREC ?? ''} ${field.land_area?.ZKOD ?? ''}`.trim()

/**
 * Picks four keys instead of passing `land_area` on, so nothing else of the field's record, such
 * as `customer`, gets into a row.
 */
function rowOf(field: ReportedField, crop: CropOnField | undefined): Row {
  const { IDDPB, CTVEREC, ZKOD, UZIVATEL } = field.land_area ?? {}
  return {
    field: { _id: field._id, name: nameOf(field), land_area: { IDDPB, CTVEREC, ZKOD, UZIVATEL } },
    crop_name: crop?.name ?? '',
    applications: [],
  }
}

/** The same at every sending, so that the portal knows what it has. */
export const applicationId = (work: string, field: string) => `${work}-${field}`

export interface Prepared extends Omit<PFExport, 'rows' | 'takenBack'> {
  rows: Row[]
}

/**
 * The works as the portal would get them, parcel by parcel, and all that keeps one from being reported. A work counts
 * for the field that it was done on, whatever has become of that since: sent once more it has to be the same. So many
 * others that were listed are `gone`.
 */
export function exportOf(works: readonly Readonly<Activity>[], gone: number, known: ExportLookUps): Prepared {
  // By field and crop, see `key` below.
  const rows = new Map<string, Row>()
  const errors: PFExportError[] = []
  // Holds ids of two kinds: a work's own id where all of it is held back, and `applicationId`
  // where it is one field.
  const kept: string[] = []
  // Counted instead of listed, for the single lines at the end.
  const [grazings, customers] = [new Set<string>(), new Set<string>()]

  function add(work: Readonly<Activity>): void {
    const name = `${getActivityTypeLabel(work.activity_type)} ${formatDateShort(work.from_date)}`.trim()
    const former = known.former(work._id)
    // Nothing is added to `kept` here, nor for grazings and customers' fields: that list is for
    // works that should be reported but can't be now.
    if (work.archived) return void errors.push({ name, error: fault('archived'), aside: true })
    // A grazing during which something was also spread goes on and is reported for that.
    if (isGrazing(work) && !isSpread(work)) return void grazings.add(work._id)
    const ofWork = faultOfWork(work)
    if (ofWork) {
      // The fields haven't been looked at yet, so whole works are kept, along with those that
      // count in this one.
      kept.push(work._id, ...former)
      return void errors.push({ work: work._id, name, error: ofWork, left: true })
    }
    // A field that isn't found is not taken for a customer's, so it stays among the own ones and
    // is reported as gone.
    const isCustomers = (id: string) => known.field(id)?.land_area?.customer === 1
    // A field listed twice would give two applications under the same id.
    const places = [...new Set(work.land_areas?.map(({ land_area_id }) => land_area_id))]
    const own = places.filter(id => !isCustomers(id))
    // A work on own and customers' fields is counted here and still goes on with the own ones.
    if (own.length < places.length) customers.add(work._id)
    if (!own.length) return

    // Worked out once, so the applications of all fields share these same arrays: changing one in
    // place would change the others.
    const { faults, ...products } = productsOf(work, known)
    // A fault of a product belongs to the whole work, so a field is named with it only where there
    // is no doubt which.
    const only = own.length === 1 && known.field(own[0]!)
    // Said once for the work, while the same faults are repeated in the `error` of each
    // application below.
    errors.push(...faults.map(error => ({ work: work._id, name, ...(only && { field: nameOf(only) }), error })))
    for (const id of own) {
      // The works that count in this one may have been sent for this field under their own ids, so
      // those are kept as well.
      const keep = () => kept.push(...[work._id, ...former].map(each => applicationId(each, id)))
      const field = known.field(id)
      if (!field) {
        keep()
        errors.push({ name, error: fault('fieldGone'), left: true })
        continue
      }
      const size = getCoveredArea(work, id)
      const here = faultOnField(field, size)
      if (here) errors.push({ work: work._id, name, field: nameOf(field), error: here })
      // Joins the fault of the field and those of the products, as in "area, dose"; the empty
      // string means that there is none.
      const error = [here, ...faults].filter(Boolean).join(', ')
      if (error) keep()
      const application: PFApplication = {
        activity_id: work._id,
        date: work.from_date,
        size,
        type: work.application_type || ApplicationTypes.OWN,
        ...products,
        ...(error && { error }),
        ...(former.length && { former: [...former] }),
      }
      const crop = known.crop(work, field)
      // A field with two crops in the period gets two rows; without a crop the key ends in the
      // space.
      const key = `${id} ${crop?.id ?? ''}`
      const row = rows.get(key) ?? rowOf(field, crop)
      rows.set(key, row)
      row.applications.push(application)
      // One faulty application marks the row for good, and later ones without a fault don't clear
      // it.
      if (error) row.error = true
    }
  }

  ;[...works].sort((one, other) => one.from_date.getTime() - other.from_date.getTime()).forEach(add)
  // one line for them all: there may be one for each day of summer
  const aside = (name: string, error: string) => errors.push({ name, error, aside: true })
  // These lines come after those of single works. Each holds its number in the name and is left
  // out at zero.
  if (gone) aside(t('eagri.export.deleted', { works: gone }), fault('gone'))
  if (grazings.size) aside(t('eagri.export.grazings', { works: grazings.size }), fault('grazing'))
  if (customers.size) aside(t('eagri.export.customers', { works: customers.size }), fault('customer'))

  // Only what can be reported counts, so a faulty work in another year doesn't stretch the span.
  const dates = [...rows.values()]
    .flatMap(({ applications }) => applications.filter(({ error }) => !error))
    .map(({ date }) => date)
    .sort((one, other) => one.getTime() - other.getTime())
  const [from, to] = [dates[0], dates.at(-1)]
  return {
    rows: sortedInCzech([...rows.values()], ({ field }) => field.name),
    errors,
    kept,
    span: from && to ? { from, to } : null,
  }
}

/** An application with its parcel, as it goes out. */
export interface Reported {
  id: string
  field: PFExportRow['field']
  crop: string
  application: Omit<PFApplication, 'former'>
  /** Works whose place it takes. */
  former: readonly string[]
}

/**
 * Applications with an error come along too. `former` is taken out of the application and put
 * beside it, an empty list where there was none.
 */
export const reported = (rows: readonly Row[]): Reported[] =>
  rows.flatMap(({ field, crop_name: crop, applications }) =>
    applications.map(({ former = [], ...application }) => ({
      id: applicationId(application.activity_id, field._id),
      field,
      crop,
      application,
      former,
    })),
  )
