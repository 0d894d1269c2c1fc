// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import { getName, type NamedField } from '../../../core/data/fieldNames.ts'
import { failureText } from '../../../platform/browser.ts'
import { type Choice, t, Users } from '../../../platform/data.ts'
import { feedback } from '../../store/feedback.ts'
import { entries, type Entry, SearchSelectHelpers } from './options.ts'

/**
 * Turns registers into choices of label and value. The lists read what the page already holds, and
 * entries gives an empty one where a register is absent; the searches ask a server method for each
 * text. Where both ways share one mapping function, a choice looks the same and stores the same
 * value whichever way it was found.
 */
const { createSearchSelectOptions } = SearchSelectHelpers

interface Fertilizer extends Entry {
  NAZ: string
  VYR?: string
  ZAD?: string
}
interface Product extends Entry {
  OJP: string
}
interface Tracker extends Entry {
  tracker_id: string
}
interface Person extends Entry {
  profile?: { name?: string }
  emails?: { address: string }[]
}

/** "LAD 27 (Výrobce: Lovochemie, Žadatel: Agrofert)" */
export function fertilizerText({ NAZ, VYR, ZAD }: Fertilizer): string {
  // An absent or empty firm is filtered out, so with a producer alone only that stands in the
  // brackets, and with neither the name stands without any.
  const firms = [
    VYR && `${t('packages.ui-lib.helpers.FertilizersOptions.producer')}: ${VYR}`,
    ZAD && `${t('packages.ui-lib.helpers.FertilizersOptions.asker')}: ${ZAD}`,
  ].filter(Boolean)
  return firms.length ? `${NAZ} (${firms.join(', ')})` : NAZ
}

export const FertilizersOptions = {
  // Shorter than the label of the search: "LAD 27 (Lovochemie)", without the word for the producer
  // and without ZAD.
  getSelectOptions: () =>
    entries<Fertilizer>('Kelmora.EagriFertilizersNitro').map(({ _id, NAZ, VYR }) => ({
      label: VYR ? `${NAZ} (${VYR})` : NAZ,
      value: _id,
    })),
  getSearchSelectOptions: () =>
    createSearchSelectOptions<Fertilizer>('Orvana_Activities_SearchFertilizers', found => ({
      label: fertilizerText(found),
      value: found._id,
    })),
}

export const FieldsOptions = {
  getSelectOptions: (fields: readonly (NamedField & Entry)[]): Choice[] =>
    fields.map(field => ({ label: getName(field, true), value: field._id })),
  // Only settings and no search function: the choices have to come from getSelectOptions, with the
  // fields handed in by the caller.
  getSearchSelectOptions: () => ({
    placeholder: t('packages.ui-lib.helpers.FieldsOptions.placeholder'),
    clearable: true,
  }),
}

const product = ({ _id, OJP }: Product): Choice => ({ label: OJP, value: _id })

export const PlantsProtectionsOptions = {
  getSelectOptions: () => entries<Product>('Kelmora.EagriPlantsProtections').map(product),
  getSearchSelectOptions: () => createSearchSelectOptions('Orvana_Activities_SearchPlantsProtections', product),
}

/**
 * The value is tracker_id and not _id, unlike the other choices here, so what a form stores is
 * matched by tracker_id.
 */
const tracker = ({ tracker_id }: Tracker): Choice => ({ label: tracker_id, value: tracker_id })

export const TrackerDevicesOptions = {
  getSelectOptions: () => entries<Tracker>('Orvana.TrackerDevices').map(tracker),
  getSearchSelectOptions: () => createSearchSelectOptions('Orvana_TrackerDevices_SearchTrackerDevice', tracker),
}

const person = ({ _id, profile, emails }: Person): Choice => ({
  label: `${profile?.name ?? ''} <${emails?.[0]?.address ?? ''}>`.trim(),
  value: _id,
})

export const UsersOptions = {
  // In a Mongo query null also matches documents that lack the field, so users who never had
  // deleted set are included.
  getSelectOptions: () => (Users.find({ deleted: null }).fetch() as Person[]).map(person),
  getSearchSelectOptions: () => createSearchSelectOptions('Orvana_Admins_SearchUser', person),
}

/** How a form that saves by itself tells of a failure. */
export const AfLib = {
  // The form type and the raw failure go to the console alone; the person sees the text made from
  // the failure. The no-break spaces keep the sign on one line with the first word.
  onError(formType: string, failure: unknown): void {
    console.error(formType, failure)
    feedback(`⚠\u00a0\u00a0${failureText(failure)}`, 5000)
  },
}
