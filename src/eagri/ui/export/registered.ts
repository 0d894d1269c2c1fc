/** What record books use to report at the ministry's portal. */
export const exporting = {
  ExportToPFButton: () => import('./ExportToPFButton.vue'),
  ImportPF: () => import('./ImportPF.vue'),
}
