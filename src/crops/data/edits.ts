import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { FieldCropsSchema, SOWN } from '../../fields/data/schemas/fieldCrops.ts'
import { copy, date, type Doc, list, number, record, text } from '../../platform/data.ts'

const labels = 'packages.ui-crops.components.Crop.labels.'
const varieties = list(
  record({
    variety: text().label(`${labels}variety`),
    share: number().min(0.01).max(100).label(`${labels}share`),
  }),
)
  .max(20)
  .label('packages.ui-crops.components.Crop.titles.varieties')
  .optional()

/** What a mixture holds beside its main crop. */
const CropOfMixture = FieldCropsSchema.pick('crop_id', 'fertilizer', 'nitro').extend({ varieties })

const isMixed = (crops: unknown[], { mixture }: { mixture?: boolean }) => !mixture || crops.length > 0 || 'required'

/** What the form of a crop edits. */
export const CropForm = FieldCropsSchema.pick(
  '_id',
  'valid_from',
  'valid_to',
  'show_first_year_in_report',
  'crop_id',
  'mixture',
  'fertilizer',
  'nitro',
).extend({
  varieties,
  crops: list(CropOfMixture).default([]).label('packages.ui-crops.components.Crop.titles.otherCrops').check(isMixed),
})

/** For the crops of several cells: what stays empty is left as each of them has it. */
export const CropsForm = CropForm.omit('_id').partial()
/** Day and month of several seasons: an end before the beginning lies in the next year. */
const acrossNewYear = { valid_to: date().optional().label('packages.fields.FieldCropsSchema.validTo') }
export const SeasonsForm = CropsForm.extend(acrossNewYear)
export const NewInSeasonsForm = CropForm.omit('_id').extend(acrossNewYear)

export type EditedCrop = Partial<Doc<typeof CropForm>>

/** What forms say of the crop itself, apart from its place and time. */
export const SAID_OF_CROP = [...SOWN, 'show_first_year_in_report'] as const

const mixedInto = (_id: string | undefined, crops: EditedCrop['crops'] = []) =>
  crops.map(crop => ({ ...FieldCrops.createNew(), ...crop, parent_id: _id }))

/** Further crops grow as long as their mixture, and a crop that is no mixture has none. */
export function wholeCrop(edited: EditedCrop, period: Pick<FieldCrop, 'valid_from' | 'valid_to'>, _id?: string) {
  const crops = mixedInto(_id, edited.mixture ? edited.crops : []).map(crop => ({ ...crop, ...period }))
  return { ...edited, ...period, crops }
}

/** A stored crop as its form edits it: of a mixture's further crops only what has an input. */
export function editable(crop: Partial<FieldCrop>) {
  // without the lists empty rows would wait to be filled in
  const crops = crop.crops?.map(({ crop_id, fertilizer, nitro, varieties = [] }) => {
    return copy({ crop_id, fertilizer, nitro, varieties })
  })
  return { ...crop, varieties: crop.varieties ?? [], ...(crops && { crops }) }
}

/** What the form of a stored crop sends: only what was changed in it, as a colleague may have changed the rest. */
export function changesOf(crop: FieldCrop, { changes, before }: { changes: object; before: Record<string, unknown> }) {
  const { valid_from, valid_to, crops, ...others } = changes as Partial<FieldCrop>
  const isAnswer = (path: string) => path.startsWith('nitro.')
  const flat = Object.entries(others)
  const answers = flat.filter(([path]) => isAnswer(path)).map(([path, flag]) => [path.slice('nitro.'.length), flag])
  return {
    _id: crop._id,
    ...Object.fromEntries(flat.filter(([path]) => !isAnswer(path))),
    // chosen days begin at midnight and end with their last moment
    ...(valid_from && { valid_from: startOfDay(valid_from) }),
    ...(valid_to !== undefined && { valid_to: valid_to && endOfDay(valid_to) }),
    ...(crops && { crops: mixedInto(crop._id, crops as EditedCrop['crops']) }),
    ...(answers.length && { nitro: Object.fromEntries(answers) as FieldCrop['nitro'] }),
    before,
  }
}

const isSaid = (value: unknown): boolean =>
  Array.isArray(value) ? value.length > 0 : value !== undefined && value !== null && value !== '' && value !== false

/** By dotted paths what the form of several crops changes in each of them. */
export function saidOf({ nitro = {}, ...edited }: EditedCrop): Record<string, unknown> {
  const flat = {
    ...edited,
    ...Object.fromEntries(Object.entries(nitro).map(([name, flag]) => [`nitro.${name}`, flag])),
  }
  return Object.fromEntries(Object.entries(flat).filter(([, value]) => isSaid(value)))
}

/** A crop chosen anew has nothing of what was sown before it; without one, only what was said changes. */
export function sownBy(edited: EditedCrop, before: FieldCrop | undefined): EditedCrop {
  const of = (crop: object) =>
    copy(Object.fromEntries(SAID_OF_CROP.map(name => [name, (crop as Record<string, unknown>)[name]]))) as EditedCrop
  if (edited.crop_id || !before) return of(edited)
  const said = Object.entries(edited).filter(([name, value]) => name !== 'nitro' && isSaid(value))
  const nitro = Object.entries(edited.nitro ?? {}).filter(([, flag]) => flag)
  return of({ ...before, ...Object.fromEntries(said), nitro: { ...before.nitro, ...Object.fromEntries(nitro) } })
}

/** A crop that takes the place of another from a day on, with what was changed of that one as it was before. */
export const following = (
  former: FieldCrop,
  edited: EditedCrop,
  period: Pick<FieldCrop, 'valid_from' | 'valid_to'>,
  before: Readonly<Record<string, unknown>> | undefined,
) => ({ ...wholeCrop(sownBy(edited, undefined), period), follows: former._id, before })

/** What a bulk edit asks of a crop that is there: only what was said, with what it was when the crop was ticked. */
export function changeOf(crop: FieldCrop, edited: EditedCrop, period: Pick<FieldCrop, 'valid_from' | 'valid_to'>) {
  const { valid_from, valid_to, ...said } = edited
  // answers about nitrogen are only added to those that are there
  const names = Object.keys(saidOf(edited)).filter(name => !name.startsWith('nitro.'))
  return {
    _id: crop._id,
    said,
    ...(valid_from && { valid_from: period.valid_from }),
    ...(valid_to && { valid_to: period.valid_to ?? undefined }),
    before: Object.fromEntries(names.map(name => [name, crop[name as keyof FieldCrop] ?? null])) as Partial<FieldCrop>,
  }
}

/** What somebody knows of a crop that he wants to delete. */
export const asSeen = (crop: FieldCrop): Record<string, unknown> =>
  Object.fromEntries(([...SAID_OF_CROP, 'valid_from', 'valid_to'] as const).map(name => [name, crop[name] ?? null]))
