/**
 * What other areas may use of the farm's own definitions. The filter and its chips are registered by their names.
 *
 * The attributes that a farm has added to a kind of records, as inputs in the grid of their form:
 *
 *     <CustomAttributes v-model="machine.custom_attributes" context="machine" />
 */
export { default as CustomAttributes } from './ui/attributes/CustomAttributes.vue'
export { choicesOf } from './ui/attributes/choices.ts'
