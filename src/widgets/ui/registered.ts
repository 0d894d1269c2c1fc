/*
 * Ties the names of components, dialogs and stores to functions that import the code behind them.
 * Evaluating this module loads none of it, since an import() starts only when its function is
 * called. The role controllers share one module of named exports, so roleController picks one of
 * them and hands it over in the shape of a module with a default export. At the end the keys of
 * dialogs and stores are carried over into Vue's types, so the constants are the only lists to
 * maintain.
 */
import type { Area, DialogsOf, StoresOf } from '../../platform/browser.ts'

/** Vue takes a component out of what calls itself a module, and out of nothing else. */
const roleController = (name: 'Admin' | 'Reports' | 'Sales' | 'User') => () =>
  import('./panels/roleControllers.ts').then(controllers => ({
    __esModule: true,
    default: controllers[`${name}_controller`],
  }))

/**
 * What templates of every area may use without an import. A name in capitals answers to both ways of writing a tag:
 * VOrvToolbar is <v-orv-toolbar> too.
 */
export const components: Area['components'] = {
  // A bundler finds the pieces to split off by reading the path inside import(), so each path is
  // written out in full. It couldn't be derived from the key anyway: folders differ, and some keys
  // don't match their file.
  Action_block_link: () => import('./panels/Action_block_link.vue'),
  Action_link: () => import('./panels/Action_link.vue'),
  ActionButton: () => import('./tables/ActionButton.vue'),
  Activity_detail_text: () => import('./farm/Activity_detail_text.vue'),
  Activity_location_string: () => import('./farm/Activity_location_string.vue'),
  Admin_controller: roleController('Admin'),
  AttachmentList: () => import('./tables/AttachmentList.vue'),
  Back_chevron_button: () => import('./panels/Back_chevron_button.vue'),
  Back_link: () => import('./panels/Back_link.vue'),
  Badge_row: () => import('./onboarding/Badge_row.vue'),
  Badges_complex_panel: () => import('./onboarding/Badges_complex_panel.vue'),
  BaseFilters: () => import('./filters/BaseFilters.vue'),
  BaseSelectedFilters: () => import('./filters/BaseSelectedFilters.vue'),
  Block_loader: () => import('./waiting/Block_loader.vue'),
  Bottom_panel: () => import('./panels/Bottom_panel.vue'),
  Breadcrumb_bar: () => import('./panels/Breadcrumb_bar.vue'),
  CentralLoader: () => import('./waiting/CentralLoader.vue'),
  // Not the same component as VOrvCircularProgress further down, which has its own file; a change
  // to one doesn't reach the other.
  CircularProgress: () => import('./waiting/CircularProgress.vue'),
  Company_load_button: () => import('./inputs/Company_load_button.vue'),
  Confirmation: () => import('./dialogs/Confirmation.vue'),
  Connection_loader: () => import('./waiting/Connection_loader.vue'),
  Connection_panel: () => import('./waiting/Connection_panel.vue'),
  CopyArea: () => import('./inputs/CopyArea.vue'),
  CZ_label: () => import('./labels/CZ_label.vue'),
  CZ_multi_label: () => import('./labels/CZ_multi_label.vue'),
  DataDateRange: () => import('./dates/DataDateRange.vue'),
  Date_season_select: () => import('./dates/Date_season_select.vue'),
  Daterange_input: () => import('./dates/Daterange_input.vue'),
  EditableText: () => import('./inputs/EditableText.vue'),
  Evidence_block_loader: () => import('./waiting/Evidence_block_loader.vue'),
  ExportButton: () => import('./tables/ExportButton.vue'),
  FileUpload: () => import('./files/FileUpload.vue'),
  Fixed_button: () => import('./panels/Fixed_button.vue'),
  Google_play_badge: () => import('./labels/Google_play_badge.vue'),
  Guide_banner: () => import('./panels/Guide_banner.vue'),
  Help_tip: () => import('./panels/Help_tip.vue'),
  Inline_loader: () => import('./waiting/Inline_loader.vue'),
  Items_count: () => import('./labels/Items_count.vue'),
  // This and ListEmpty are two components with two files. Vue turns hyphens into capitals but
  // leaves underscores alone, so <list-empty> finds ListEmpty, while this one needs its underscore
  // in the tag.
  List_empty: () => import('./waiting/List_empty.vue'),
  ListEmpty: () => import('./waiting/ListEmpty.vue'),
  Loader: () => import('./waiting/Loader.vue'),
  // A second name for Inline_loader: both import the same file, so whatever changes there shows
  // under both tags.
  Loader_mini: () => import('./waiting/Inline_loader.vue'),
  Loading_panel: () => import('./waiting/Loading_panel.vue'),
  LoadingModal: () => import('./dialogs/LoadingModal.vue'),
  Logo_picture: () => import('./labels/Logo_picture.vue'),
  Manic_search: () => import('./inputs/Manic_search.vue'),
  Material_checkbox: () => import('./inputs/Material_checkbox.vue'),
  Material_dropdown: () => import('./inputs/Material_dropdown.vue'),
  Material_multiple_dropdown: () => import('./inputs/Material_multiple_dropdown.vue'),
  // A plain TypeScript module instead of a .vue file. It is loaded in the same way, so its
  // component has to be the default export.
  New_version_panel: () => import('./waiting/New_version_panel.ts'),
  PdfViewer: () => import('./files/PdfViewer.vue'),
  Picture: () => import('./labels/Picture.vue'),
  Reports_controller: roleController('Reports'),
  Sales_controller: roleController('Sales'),
  SampleMark: () => import('./farm/SampleMark.vue'),
  SchemaField: () => import('./forms/SchemaField.vue'),
  SchemaForm: () => import('./forms/SchemaForm.vue'),
  SelectWithDefault: () => import('./inputs/SelectWithDefault.vue'),
  Side_panel: () => import('./panels/Side_panel.vue'),
  Simple_date_field: () => import('./dates/Simple_date_field.vue'),
  Simple_input: () => import('./inputs/Simple_input.vue'),
  Smile_icon: () => import('./onboarding/Smile_icon.vue'),
  SuccessBlock: () => import('./waiting/SuccessBlock.vue'),
  Svg_picture: () => import('./labels/Svg_picture.vue'),
  System_activities_list: () => import('./farm/System_activities_list.vue'),
  ToastPanel: () => import('./waiting/ToastPanel.vue'),
  Topdown_chevron: () => import('./panels/Topdown_chevron.vue'),
  User_controller: roleController('User'),
  // Here the key has a V that the file name lacks. Templates depend on the key alone: moving or
  // renaming the file touches this path only, while a new key would leave the tags that use the
  // old one unresolved.
  VDatetimePicker: () => import('./dates/DatetimePicker.vue'),
  VOrvAutocomplete: () => import('./inputs/VOrvAutocomplete.vue'),
  VOrvCircularProgress: () => import('./waiting/VOrvCircularProgress.vue'),
  VOrvColorPicker: () => import('./inputs/VOrvColorPicker.vue'),
  VOrvDatePicker: () => import('./dates/VOrvDatePicker.vue'),
  VOrvDays: () => import('./dates/VOrvDays.vue'),
  VOrvExtendedTable: () => import('./tables/VOrvExtendedTable.vue'),
  VOrvGuard: () => import('./dates/VOrvGuard.vue'),
  VOrvHelp: () => import('./dialogs/VOrvHelp.vue'),
  VOrvImagePreview: () => import('./files/VOrvImagePreview.vue'),
  VOrvLazy: () => import('./waiting/VOrvLazy.vue'),
  VOrvMonthPicker: () => import('./dates/VOrvMonthPicker.vue'),
  VOrvPagination: () => import('./tables/VOrvPagination.vue'),
  VOrvPresetDateAndRange: () => import('./dates/VOrvPresetDateAndRange.vue'),
  VOrvQuickMenu: () => import('./panels/VOrvQuickMenu.vue'),
  VOrvTableViews: () => import('./tables/VOrvTableViews.vue'),
  VOrvTextFieldNumber: () => import('./inputs/VOrvTextFieldNumber.vue'),
  VOrvTimePicker: () => import('./dates/VOrvTimePicker.vue'),
  VOrvTimer: () => import('./dates/VOrvTimer.vue'),
  VOrvToolbar: () => import('./filters/VOrvToolbar.vue'),
  VOrvToolbarSelection: () => import('./filters/VOrvToolbarSelection.vue'),
  VOrvUnitNumberLabel: () => import('./labels/VOrvUnitNumberLabel.vue'),
}

/**
 * Checked with satisfies, not annotated as components is: an annotation would replace the exact
 * keys by the general type, and typeof dialogs below would no longer tell which dialogs there are.
 */
export const dialogs = {
  ConfirmationDialog: () => import('./dialogs/ConfirmationDialog.vue'),
  TableColumnSettingsDialog: () => import('./tables/TableColumnSettingsDialog.vue'),
  ViewImageFileDialog: () => import('./files/ViewImageFileDialog.vue'),
  ViewPdfFileDialog: () => import('./files/ViewPdfFileDialog.vue'),
} satisfies Area['dialogs']

/**
 * The exact key is kept here as well, because StoreModules is built from typeof stores. The path
 * leads out of the ui folder to the stores of the widgets.
 */
export const stores = {
  filterSetsStore: () => import('../store/filterSetsStore.ts'),
} satisfies Area['stores']

/**
 * Adds to Vue's own types and leaves nothing behind at run time. It has to be interfaces, as only
 * these merge with declarations of the same name elsewhere; a type alias would clash. They merge
 * across the whole program, so one name can't stand for two different types. As the bodies are
 * empty, a new entry in dialogs or stores is enough.
 */
declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
  interface StoreModules extends StoresOf<typeof stores> {}
}
