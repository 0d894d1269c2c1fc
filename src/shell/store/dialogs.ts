import type { GlobalDialogs } from 'vue'
import { act, areas, type DialogOptions } from '../../platform/browser.ts'
import { publicSettings } from '../../platform/data.ts'

/** One open dialog. */
export interface DialogEntry {
  id: string
  name: string
  props: Record<string, unknown>
  on: NonNullable<DialogOptions['on']>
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

function open(name: string, { props = {}, on = {} }: DialogOptions = {}): () => void {
  if (!dialogTable().has(name)) throw new Error(`Unknown dialog name: "${name}", name it in its area's index.ts`)
  const dialog: DialogEntry = { id: `dialog-${Date.now()}-${++opened}`, name, props, on }
  void act('globalDialogStore/addDialog', { dialog })
  return () => void act('globalDialogStore/removeDialog', { dialog })
}

/** Opens a dialog by its name from anywhere: `$dialog.MachineDialog({ props: { id }, on: { saved } })`. */
export const $dialog = new Proxy({} as Readonly<GlobalDialogs>, {
  get: (_, name) => (typeof name === 'string' ? (options?: DialogOptions) => open(name, options) : undefined),
  has: (_, name) => typeof name === 'string' && dialogTable().has(name),
})
