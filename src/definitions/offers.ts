/**
 * What other areas may use of the farm's own definitions. The filter and its chips are registered by their names.
 *
 * The attributes that a farm has added to a kind of records, as inputs in the grid of their form:
 *
 *     <CustomAttributes v-model="machine.custom_attributes" context="machine" />
 *
 * What the registers don't list: forms for the farm's own crop, fertiliser or product, which begin with the name that was
 * looked for. `saved` tells under which it is found:
 *
 *     <OwnCropDialog v-model="open" :named="typed" @saved="find" />
 */
export { default as CustomAttributes } from './ui/attributes/CustomAttributes.vue'
export { default as OwnCropDialog } from './ui/own/User_crop_form_modal.vue'
export { default as OwnFertilizerDialog } from './ui/own/User_fertilizer_form_modal.vue'
export { default as OwnProductDialog } from './ui/own/User_plants_protection_form_modal.vue'
