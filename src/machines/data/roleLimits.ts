import { currentUser, getImplementsFromRoles, getMachinesFromRoles } from '../../accounts/data/users.ts'

// Whose roles name some machines or implements sees a part of the farm's: what he added would be gone for him at once, and
// an order of his would be one of that part alone.
export const seesAllMachines = (): boolean => !getMachinesFromRoles(currentUser()).length
export const seesAllImplements = (): boolean => !getImplementsFromRoles(currentUser()).length
