/*
 * Holds the state of the map's crop dialog and carries its result back to the map. Both ways of
 * opening it, for a new crop and for an existing one, fill the same state; saving closes the
 * dialog and refreshes the fields concerned.
 */
import { computed, shallowReactive } from 'vue'
import { yearOf } from '../../core/data/clock.ts'
import { endOfDay } from '../../core/data/dates.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { FieldsGroups, FieldsGroupsApi } from '../../fields/data/fieldsGroups.ts'
import { areas, useSubscription } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'
import { type FarmFields, nameOf } from './farmFields.ts'
import type { MapScreen } from './screen.ts'

const DIALOG = 'Fields_crop_form_modal'
type Crop = FieldCrop | ReturnType<typeof FieldCrops.createNew>

/** Opens the crop dialog for fields of the map, and draws them anew in their new colour. */
export function cropDialog({ state }: MapScreen, farm: FarmFields) {
  // Only the top level is reactive, so a crop is replaced as a whole by open().
  const shown = shallowReactive({ crop: null as Crop | null, title: '', season: yearOf(), showDialog: false })
  // saved() looks up the members of a group among these records.
  useSubscription(FieldsGroupsApi.PUB.ALL_LIST)

  function open(crop: Crop, fieldId: string): void {
    const field = farm.fields.get(fieldId)
    const title = t('map.field.cropOf', { name: field ? nameOf(field) : '' })
    Object.assign(shown, { crop, title, season: yearOf(state.validIn), showDialog: true })
  }
  const newCrop = (fieldId: string) => open(FieldCrops.createNew(fieldId), fieldId)

  function editCrop(fieldId: string): void {
    const day = endOfDay(state.validIn)
    // If no crop is found for that day, the dialog opens with a new one.
    open(FieldCrops.findOneByLandAreaIdWithGroups(fieldId, day, day) ?? FieldCrops.createNew(fieldId), fieldId)
  }

  /** The crop of a group grows on all of its fields. */
  async function saved(crop: Partial<FieldCrop> | undefined): Promise<void> {
    shown.showDialog = false
    const members = FieldsGroups.findOne(crop?.land_areas_group_id)?.land_areas.map(({ land_area_id }) => land_area_id)
    // A crop with a field of its own changes that field alone; if its group is not found either,
    // nothing is refreshed.
    const changed = crop?.land_area_id ? [crop.land_area_id] : (members ?? [])
    for (const fieldId of changed) if (fieldId && farm.fields.has(fieldId)) await farm.refresh(fieldId)
  }

  return {
    /** The area of crops brings the dialog; until it does, nothing offers it. */
    name: computed(() => (areas.some(({ components = {} }) => DIALOG in components) ? DIALOG : undefined)),
    shown,
    newCrop,
    editCrop,
    // The dialog is closed by the time a refresh can fail, so the failure is only logged.
    onSuccessCallback: (crop?: Partial<FieldCrop>) => void saved(crop).catch(console.error),
  }
}

export type CropDialog = ReturnType<typeof cropDialog>
