/*
 * Downloads the ministry's registers into files of the data folder and reports, as a service,
 * whether they are there. Each register is fetched part by part, a worker reads each part's XML
 * into bytes of JSON, and the parts are joined into one list when the last has come.
 */
import { getsSamples, registerDate, registerFile, renewRegister, service, workApart } from '../../../platform/server.ts'
import { askAndRead } from '../ministry/client.ts'
import type { readPart } from './rows.worker.ts'

const fileOf = (register: string) => `${register}.json`
export const registerPath = (register: string): string => registerFile(fileOf(register))

/** Whole registers are long. */
const patience = 5 * 60_000

const services = { crops: 'LPI_GPL01D', fertilizers: 'RHN_GHN01D', protections: 'EPH_GCP01E' } as const
type Register = keyof typeof services
const registers = Object.keys(services) as Register[]

/** The longest register comes in parts, each of which says where the next one begins. */
async function fetchParts(register: Register, after?: string): Promise<Uint8Array[]> {
  const read = async (response: Response) => {
    const given = { register, xml: new Uint8Array(await response.arrayBuffer()) }
    const reader = new URL('./rows.worker.ts', import.meta.url)
    return workApart<typeof readPart>(reader, 'readPart', given, { seconds: 120, megabytes: 1500 })
  }
  // The first question carries no IDLAST; each later one names the id at which the part before it
  // ended.
  const question = { GETDATA: '1', ...(after && { IDLAST: after }) }
  const { rows, last } = await askAndRead(read, services[register], question, undefined, patience)
  const parts = rows.length ? [rows] : []
  // The chain ends when no last id is given or when it is the one just asked with, which would
  // otherwise bring the same part for ever.
  return last && last !== after ? [...parts, ...(await fetchParts(register, last))] : parts
}

/** Puts the ministry's registers that are missing or a week old into the data folder. */
export async function fetchRegisters(): Promise<void> {
  if (getsSamples()) return
  for (const register of registers)
    await renewRegister(fileOf(register), 7, async () => {
      const parts = await fetchParts(register)
      if (!parts.length) throw new Error('it came empty')
      // The parts are rows without brackets, so the first gets an opening bracket and the others a
      // comma: 1,2 and 3 become [1,2,3]. Empty parts were dropped before, or two commas would
      // meet.
      return Buffer.concat(parts.flatMap((part, i) => [Buffer.from(i ? ',' : '['), part]).concat(Buffer.from(']')))
    })
}

service('registers', {
  title: 'eagri.services.registers',
  // One register without a date is enough for the service not to be real.
  real: () => registers.every(register => registerDate(fileOf(register))) || undefined,
  lacks: 'eagri.services.registersOff',
})
