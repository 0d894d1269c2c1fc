/**
 * What other areas may use.
 *
 * CHOOSING FIELDS. The list that a farmer knows, by cadastral areas, with search, day and "all":
 *
 *     <Districts_fields_list :selected-fields="land" @field-select="selection => (land = selection)" />
 *
 * `land` is a list of { land_area_id, covered_area }, as activities keep it. `Fields_select` and `Fields_groups_select`
 * do the same for fields and groups that the page has already; `Fields_crop_select` and `Fields_groups_crop_select` ask
 * for the crop too. `useGroupsOfDay` brings the groups with the land of the day of the work. `Fields_names_line` says in one line what was chosen.
 */
export { askToArchive } from './ui/archiving.ts'
export { default as Fields_groups_names_line } from './ui/groups/Fields_groups_names_line.vue'
export { default as Fields_names_line } from './ui/groups/Fields_names_line.vue'
export { useGroupsOfDay } from './ui/groups/groupsOfDay.ts'
export { mayCountTwice } from './ui/landBelow.ts'
export { default as Load_more_fields_button } from './ui/lists/Load_more_fields_button.vue'
export { type CropOption } from './ui/pickers/crops.ts'
export { default as Districts_fields_list } from './ui/pickers/Districts_fields_list.vue'
export { default as Fields_crop_select } from './ui/pickers/Fields_crop_select.vue'
export { default as Fields_groups_crop_select } from './ui/pickers/Fields_groups_crop_select.vue'
export { default as Fields_groups_select } from './ui/pickers/Fields_groups_select.vue'
export { default as Fields_select } from './ui/pickers/Fields_select.vue'
export type { ChosenField, ChosenFieldCrop, ChosenGroup, ChosenGroupCrop } from './ui/pickers/selection.ts'
