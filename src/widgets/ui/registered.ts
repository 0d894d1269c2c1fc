import type { Area, DialogsOf } from '../../platform/browser.ts'
import { olderComponents } from './older/registered.ts'

/**
 * What templates of every area may use without an import. A name in capitals answers to both ways of writing a tag:
 * VOrvToolbar is <v-orv-toolbar> too.
 */
export const components: Area['components'] = {
  ...olderComponents,
  ActionButton: () => import('./tables/ActionButton.vue'),
  AttachmentList: () => import('./tables/AttachmentList.vue'),
  BaseFilters: () => import('./filters/BaseFilters.vue'),
  BaseSelectedFilters: () => import('./filters/BaseSelectedFilters.vue'),
  CentralLoader: () => import('./CentralLoader.vue'),
  CircularProgress: () => import('./CircularProgress.vue'),
  Confirmation: () => import('./Confirmation.vue'),
  CopyArea: () => import('./CopyArea.vue'),
  DataDateRange: () => import('./DataDateRange.vue'),
  EditableText: () => import('./EditableText.vue'),
  ExportButton: () => import('./tables/ExportButton.vue'),
  FileUpload: () => import('./FileUpload.vue'),
  ListEmpty: () => import('./ListEmpty.vue'),
  Loader: () => import('./Loader.vue'),
  LoadingModal: () => import('./LoadingModal.vue'),
  PdfViewer: () => import('./PdfViewer.vue'),
  SchemaField: () => import('./forms/SchemaField.vue'),
  SchemaForm: () => import('./forms/SchemaForm.vue'),
  SelectWithDefault: () => import('./SelectWithDefault.vue'),
  SuccessBlock: () => import('./SuccessBlock.vue'),
  ToastPanel: () => import('./ToastPanel.vue'),
  VDatetimePicker: () => import('./DatetimePicker.vue'),
  VOrvAutocomplete: () => import('./VOrvAutocomplete.vue'),
  VOrvCircularProgress: () => import('./VOrvCircularProgress.vue'),
  VOrvColorPicker: () => import('./VOrvColorPicker.vue'),
  VOrvDatePicker: () => import('./VOrvDatePicker.vue'),
  VOrvDays: () => import('./VOrvDays.vue'),
  VOrvExtendedTable: () => import('./tables/VOrvExtendedTable.vue'),
  VOrvGuard: () => import('./VOrvGuard.vue'),
  VOrvHelp: () => import('./VOrvHelp.vue'),
  VOrvImagePreview: () => import('./VOrvImagePreview.vue'),
  VOrvLazy: () => import('./VOrvLazy.vue'),
  VOrvMonthPicker: () => import('./VOrvMonthPicker.vue'),
  VOrvPagination: () => import('./tables/VOrvPagination.vue'),
  VOrvPresetDateAndRange: () => import('./VOrvPresetDateAndRange.vue'),
  VOrvQuickMenu: () => import('./VOrvQuickMenu.vue'),
  VOrvTableViews: () => import('./tables/VOrvTableViews.vue'),
  VOrvTextFieldNumber: () => import('./VOrvTextFieldNumber.vue'),
  VOrvTimePicker: () => import('./VOrvTimePicker.vue'),
  VOrvTimer: () => import('./VOrvTimer.vue'),
  VOrvToolbar: () => import('./filters/VOrvToolbar.vue'),
  VOrvToolbarSelection: () => import('./filters/VOrvToolbarSelection.vue'),
  VOrvUnitNumberLabel: () => import('./VOrvUnitNumberLabel.vue'),
}

export const dialogs = {
  ConfirmationDialog: () => import('./ConfirmationDialog.vue'),
  NoteDialogGlobal: () => import('./NoteDialogGlobal.vue'),
  TableColumnSettingsDialog: () => import('./tables/TableColumnSettingsDialog.vue'),
  ViewImageFileDialog: () => import('./ViewImageFileDialog.vue'),
  ViewPdfFileDialog: () => import('./ViewPdfFileDialog.vue'),
} satisfies Area['dialogs']

declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
}

export const stores: Area['stores'] = {
  filterSetsStore: () => import('../store/filterSetsStore.ts'),
}
