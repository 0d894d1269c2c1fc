import { FAM, GoogleMap } from '../../library/index.ts'
import { MachineMap } from './machineMap.ts'

export { MachineMap as OrMap }

let made: MachineMap | undefined

/** The machine and track map of the page; it draws on the one map that all share. */
export function machineMap(): MachineMap {
  made ??= new MachineMap(FAM.instance())
  return made
}

GoogleMap.create = machineMap
