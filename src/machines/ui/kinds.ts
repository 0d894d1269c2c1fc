import { currentUser, getImplementsFromRoles, getMachinesFromRoles } from '../../accounts/data/users.ts'
import { textTable } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { allowedImplements } from '../data/implementRecords.ts'
import { type MImplement, MImplements, MImplementsApi } from '../data/implements.ts'
import { allowedMachines } from '../data/machineRecords.ts'
import { type Machine, Machines, MachinesApi } from '../data/machines.ts'

// Machines and implements have the same screens; what differs in names alone stands here.

export interface Records {
  machine: Machine
  implement: MImplement
}
export type Kind = keyof Records

interface Names<Item> {
  store: 'machinesStore' | 'implementsStore'
  /** The routes of the list and of a record's page. */
  list: 'machines' | 'implements'
  page: string
  icon: string
  published: typeof MachinesApi.PUB.ALL
  /** Of those that the user may see; of the others the lists that name past work hold the names. */
  find(id: string): Item | undefined
  /** Those that the user's roles name; he sees all if they name none. */
  inRoles(): readonly (string | null)[]
  /** Opens the dialog; without a record it makes a new one. */
  edit(item?: Item): void
  text: (ending: (typeof ENDINGS)[number], params?: Record<string, unknown>) => string
  dialog: (ending: (typeof HEADERS)[number]) => string
  toast: (ending: (typeof DONE)[number]) => string
}
const ENDINGS = [
  'add',
  'count',
  'details',
  'empty',
  'gone',
  'remove',
  'removeButton',
  'removeHelp',
  'removed',
  'save',
] as const
const HEADERS = ['header.create', 'header.update', 'deleteItem.button'] as const
const DONE = ['create', 'update', 'delete'] as const

export const KINDS: { readonly [K in Kind]: Names<Records[K]> } = {
  machine: {
    store: 'machinesStore',
    list: 'machines',
    page: 'machines.edit',
    icon: 'icon-stroje',
    published: MachinesApi.PUB.ALL,
    find: id => Machines.findOne({ $and: [{ _id: id }, allowedMachines()] }),
    inRoles: () => getMachinesFromRoles(currentUser()),
    edit: item => $dialog.MachineDialog(item && { props: { item } }),
    text: textTable('machines.page.', ENDINGS),
    dialog: textTable('packages.ui-machines.components.MachineDialog.', HEADERS),
    toast: textTable('packages.ui-machines.toasts.machine.', DONE),
  },
  implement: {
    store: 'implementsStore',
    list: 'implements',
    page: 'implements.edit',
    icon: 'device_hub',
    published: MImplementsApi.PUB.ALL,
    find: id => MImplements.findOne({ $and: [{ _id: id }, allowedImplements()] }),
    inRoles: () => getImplementsFromRoles(currentUser()),
    edit: item => $dialog.ImplementDialog(item && { props: { item } }),
    text: textTable('machines.implements.', ENDINGS),
    dialog: textTable('packages.ui-machines.components.ImplementDialog.', HEADERS),
    toast: textTable('packages.ui-machines.toasts.implement.', DONE),
  },
}
