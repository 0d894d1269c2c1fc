import type { Machine } from '../../../machines/data/machines.ts'
import type { Refuelling } from '../../data/refueling.ts'
import { textTable } from '../../../platform/data.ts'

/** A machine or a person that fillings are paired with. */
export interface Partner {
  _id: string
  name: string
  /** What its fillings are known by; empty while it has none. */
  key: string
  /** The same as the server has it, to tell whether a colleague has changed it meanwhile. */
  stored?: string | null | undefined
  /** A number plate or an address, told below the name. */
  detail?: string | undefined
  type?: string | undefined
}

export const keyed = (stored: string | null | undefined): Pick<Partner, 'key' | 'stored'> => ({
  key: stored ?? '',
  stored,
})

export const partnerOf = ({ _id, name, registration, type, refueling_machine_pairing_key }: Machine): Partner => ({
  _id,
  name: name ?? '',
  detail: registration ?? undefined,
  type: type ?? undefined,
  ...keyed(refueling_machine_pairing_key),
})

export type Kind =
  'device_number_plate' | 'device_evidence_number' | 'uk_device' | 'driver_evidence_number' | 'uk_driver'

/** Machines and drivers are paired alike; this is what differs. */
export interface Side {
  of: 'machine' | 'user'
  /** What of a filling can be a key. */
  kinds: readonly Kind[]
  name: 'device_name' | 'driver_name'
  description: 'device_description' | 'driver_description'
  /** The column of the partners. */
  partners: 'machines' | 'users'
  keysHeader(column: string): string
  /** Only machines have their columns explained. */
  keysHelp?(column: string): string
  isKey(): string
  noKeys(): string
  /** Of the form that pairs a row of the keys. */
  label(part: string): string
  alert(): string
  /** Of the list of machines or people. */
  listHeader(column: string): string
  listAlert(): string
  nobody(): string
}

const of = 'packages.ui-refueling.components.'
const deviceColumns = [
  'refueling',
  'device_name',
  'device_description',
  'device_number_plate',
  'device_evidence_number',
  'uk_device',
] as const

const machinesKeys = textTable(`${of}RefuelingMachinesKeysTable.`, ['tooltips.valueIsKey', 'noData'])
const machinesAlerts = textTable(of, [
  'RefuelingMachinesKeysExpandedCell.alert',
  'RefuelingMachinesListExpandedCell.alert',
  'RefuelingMachinesListTable.noData',
])
export const MACHINES: Side = {
  of: 'machine',
  kinds: ['device_number_plate', 'device_evidence_number', 'uk_device'],
  name: 'device_name',
  description: 'device_description',
  partners: 'machines',
  keysHeader: textTable(`${of}RefuelingMachinesKeysTable.headers.`, [...deviceColumns, 'machines']),
  keysHelp: textTable(`${of}RefuelingMachinesKeysTable.tooltips.`, deviceColumns),
  isKey: () => machinesKeys('tooltips.valueIsKey'),
  noKeys: () => machinesKeys('noData'),
  label: textTable(`${of}RefuelingMachinesKeysExpandedCell.labels.`, [
    'device_number_plate',
    'device_evidence_number',
    'uk_device',
    'machine',
    'key',
    'no-key',
  ]),
  alert: () => machinesAlerts('RefuelingMachinesKeysExpandedCell.alert'),
  listHeader: textTable(`${of}RefuelingMachinesListTable.headers.`, [
    'name',
    'registration',
    'type',
    'refueling_machine_pairing_key',
  ]),
  listAlert: () => machinesAlerts('RefuelingMachinesListExpandedCell.alert'),
  nobody: () => machinesAlerts('RefuelingMachinesListTable.noData'),
}

const usersKeys = textTable(`${of}RefuelingUsersKeysTable.`, ['tooltips.valueIsKey', 'noData'])
const usersAlerts = textTable(of, ['RefuelingUsersKeysExpandedCell.alert', 'RefuelingUsersListTable.noData'])
export const USERS: Side = {
  of: 'user',
  kinds: ['driver_evidence_number', 'uk_driver'],
  name: 'driver_name',
  description: 'driver_description',
  partners: 'users',
  keysHeader: textTable(`${of}RefuelingUsersKeysTable.headers.`, [
    'refueling',
    'driver_name',
    'driver_description',
    'driver_evidence_number',
    'uk_driver',
    'users',
  ]),
  isKey: () => usersKeys('tooltips.valueIsKey'),
  noKeys: () => usersKeys('noData'),
  label: textTable(`${of}RefuelingUsersKeysExpandedCell.labels.`, [
    'driver_evidence_number',
    'uk_driver',
    'user',
    'key',
    'no-key',
  ]),
  alert: () => usersAlerts('RefuelingUsersKeysExpandedCell.alert'),
  listHeader: textTable(`${of}RefuelingUsersListTable.headers.`, ['name', 'email', 'refueling_user_pairing_key']),
  listAlert: () => usersAlerts('RefuelingUsersKeysExpandedCell.alert'),
  nobody: () => usersAlerts('RefuelingUsersListTable.noData'),
}

/** What the toolbar of the dialog says; all tabs follow it. */
export interface PairingFilters {
  show: 'all' | 'to-pair' | 'paired'
  allowGroupByName: boolean
}
export const isShown = ({ show }: PairingFilters, isPaired: boolean): boolean =>
  show === 'all' || isPaired === (show === 'paired')

/** By the codes of the signs; what is missing comes last. */
export function byText(a: string | null | undefined, b: string | null | undefined): number {
  if (a === b) return 0
  return (a ?? undefined) === undefined || (b ?? undefined) === undefined
    ? Number((a ?? undefined) === undefined) - Number((b ?? undefined) === undefined)
    : a! < b!
      ? -1
      : 1
}

export type Filling = Pick<
  Refuelling,
  '_id' | 'machine' | 'user' | 'trans_date' | 'activities' | Kind | Side['name'] | Side['description']
>
