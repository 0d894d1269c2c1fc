import { dayOf } from '../../core/data/dates.ts'
import { type Land, TurfHelpers } from '../../core/data/geometry/index.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import { borneOut, drawnHectares } from '../../fields/data/outlineCheck.ts'
import { mayBeOtherLand, type SizeMeaning } from '../../fields/data/sizeChange.ts'
import { settleRefusal, stillRevocable } from '../../platform/browser.ts'
import { type ChangedMeanwhile, type Failure, t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { whoseHolds } from '../../widgets/offers.ts'
import { type FarmFields, nameOf } from './farmFields.ts'
import { mayLieThere } from './landBelow.ts'
import type { FieldOnMap } from './screen.ts'
import { askAboutSize } from './sizeQuestion.ts'

export interface Outline {
  field: FieldOnMap
  polygon: Land
  /** Hectares. */
  size: number
  /** The outline when editing began. */
  before: Land | undefined
  /** What has been answered; the same outline sent again asks no more. */
  meaning?: SizeMeaning | undefined
}

/**
 * Gives a field another outline. Land that would count twice, and land that has come or gone, is asked about first. The
 * answer is the field that has the outline now, another one if the former ended; nothing if somebody wants to go on
 * drawing.
 */
export async function storeOutline(farm: FarmFields, outline: Outline): Promise<FieldOnMap | undefined> {
  const begin = stillRevocable()
  const { field, polygon, before } = outline
  const size = before ? drawnHectares({ polygon: before, size: field.size }, polygon, outline.size) : outline.size
  const meaning = (outline.meaning ??= await meaningOf(farm, { ...outline, size }))
  if (!meaning) return undefined
  // what is undefined would not arrive, and whoever draws the missing outline second would not be told of the first
  const began = { polygon: before ?? null } as { polygon: Land }
  if (meaning === 'correction') {
    await begin(() => FieldsApi.updateFieldGeometryPath.call({ _id: field._id, polygon, size, before: began }))
    return { ...field, polygon, size, geometry: undefined }
  }
  const made = await begin(() => FieldsApi.reshapeField.call({ _id: field._id, polygon, ...meaning, before: began }))
  return { ...made, fieldCrop: field.fieldCrop }
}

/** Gives a field the outline that it has lacked. `isMine` is false if that of a colleague was chosen, who was faster. */
export async function storeFirstOutline(
  farm: FarmFields,
  field: FieldOnMap,
  polygon: Land,
): Promise<{ kept: FieldOnMap | undefined; isMine: boolean }> {
  // what somebody has typed stays, as long as the outline bears it out
  const drawn = TurfHelpers.area(polygon)
  const size = field.size && Math.abs(field.size - drawn) <= drawn * borneOut ? field.size : drawn
  let isMine = true
  const send = (outline: Outline): Promise<FieldOnMap | undefined> =>
    storeOutline(farm, outline).catch(async (failure: Failure) => {
      if (failure.error !== 'common.changedMeanwhile') throw failure
      const meanwhile = failure.details as ChangedMeanwhile
      isMine = await isMineToHold(field, meanwhile)
      settleRefusal(failure)
      return isMine ? send({ ...outline, before: meanwhile.now.polygon as Land }) : field
    })
  const kept = await send({ field, polygon, size, before: undefined })
  return { kept, isMine }
}

/** Two have drawn the same outline: whether the one that was drawn here is to hold. It stays on the map until then. */
export function isMineToHold(field: FieldOnMap, { who }: ChangedMeanwhile): Promise<boolean> {
  const { question, mine, theirs } = whoseHolds(who, t('fields.outline'))
  let isMine = false
  return new Promise(answer =>
    $dialog.ConfirmationDialog({
      props: {
        // another one may be on the map by now
        title: `${t('map.edit.title')} ${nameOf(field)}`,
        message: question,
        buttonCancelText: theirs,
        buttonConfirmationText: mine,
        // a tap beside it is no answer
        persistent: true,
      },
      on: { 'on-confirm': () => (isMine = true), 'close-dialog': () => answer(isMine) },
    }),
  )
}

async function meaningOf(
  farm: FarmFields,
  { field, polygon, size, before }: Outline,
): Promise<SizeMeaning | undefined> {
  if (!(await mayLieThere(farm, polygon, { field_id: field._id }))) return undefined
  const had = field.size ?? 0
  const hasPast = dayOf(field.valid_from) < dayOf(new Date())
  const change = { _id: field._id, name: field.name, before: had, after: size }
  // until its first outline the hectares were what somebody has typed, and the land is the same
  return before && hasPast && mayBeOtherLand(had, size) ? askAboutSize(change) : 'correction'
}
