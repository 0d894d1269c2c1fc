import { areas, store } from '../../platform/browser.ts'
import { publicSettings } from '../../platform/data.ts'

/** Every dialog that is opened by name, whichever area brings it. */
type DialogName =
  | 'BTESettingsDialog'
  | 'BulkGuardDialog'
  | 'CompanyUserDialog'
  | 'ConfirmationDialog'
  | 'DialogFieldsBulkEdit'
  | 'DialogLandArea'
  | 'DynacropApplicationMapDialog'
  | 'DynacropCreateZonationDialog'
  | 'ImplementDialog'
  | 'ItemMoveDialog'
  | 'MachineAttachmentDialog'
  | 'MachineAttachmentUploadDialog'
  | 'MachineDialog'
  | 'NoteDialogGlobal'
  | 'ProposedActivityDialog'
  | 'RefuelingMergedDialog'
  | 'RefuelingPairingDialog'
  | 'SensorSoilCalibrationDialog'
  | 'SensorsAddWidgetDialog'
  | 'SensorsChangeTabNameDialog'
  | 'SensorsCustomPeriodDialog'
  | 'StoreDialog'
  | 'StoreItemDialog'
  | 'StoreItemMergeDialog'
  | 'StoreItemTransferDialog'
  | 'StoreScheduledMoveRuleDialog'
  | 'StoresExportDialog'
  | 'StoresScheduledMovesDialog'
  | 'TableColumnSettingsDialog'
  | 'ViewImageFileDialog'
  | 'ViewPdfFileDialog'

type Handlers = Record<string, (...told: never[]) => unknown>

/** One open dialog. */
export interface DialogEntry {
  id: string
  name: string
  props: Record<string, unknown>
  on: Handlers
}

export interface DialogOptions {
  props?: Record<string, unknown>
  on?: Handlers
}

/** Dialogs that an edition does without. */
const MISSING: Readonly<Record<string, readonly string[]>> = {
  city: ['RefuelingMergedDialog', 'RefuelingPairingDialog'],
}

/** The dialogs of this edition by name. */
export function dialogTable() {
  const missing = MISSING[publicSettings.instance] ?? []
  const all = areas.flatMap(area => Object.entries(area.dialogs ?? {}))
  return new Map(all.filter(([name]) => !missing.includes(name)))
}

let opened = 0

function open(name: string, { props = {}, on = {} }: DialogOptions = {}): void {
  if (!dialogTable().has(name)) throw new Error(`Unknown dialog name: "${name}", name it in its area's index.ts`)
  const dialog: DialogEntry = { id: `dialog-${Date.now()}-${++opened}`, name, props, on }
  void store.dispatch('globalDialogStore/addDialog', { dialog })
}

type Opener = (options?: DialogOptions) => void

/** Opens a dialog by its name from anywhere: `$dialog.MachineDialog({ props: { id }, on: { saved } })`. */
export const $dialog = new Proxy({} as Readonly<Record<DialogName, Opener>>, {
  get: (_, name): Opener | undefined => (typeof name === 'string' ? options => open(name, options) : undefined),
  has: (_, name) => typeof name === 'string' && dialogTable().has(name),
})

declare module 'vue' {
  interface ComponentCustomProperties {
    $dialog: typeof $dialog
  }
}
