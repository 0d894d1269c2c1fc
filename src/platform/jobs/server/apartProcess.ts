// The process that `workApart` starts.
import { createWriteStream } from 'node:fs'
import { buffer } from 'node:stream/consumers'
import { deserialize, serialize } from 'node:v8'
import { Worker } from 'node:worker_threads'
import type { Failure } from '../../methods/failure.ts'
import { packed } from './rows.ts'

export interface Wanted {
  module: string
  name: string
  given: unknown
  isList: boolean
}
/** What was made, which is nothing of a list that is too long; or the code and reason of a failure; or any other fault. */
export type Told = { made: unknown } | { refused: [error: string | number, reason: string] } | { fault: string }

/** Work that never ends hears nobody, also when the server that wanted it is gone. */
const end = `setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${Number(process.argv[2]) * 1000})`
new Worker(end, { eval: true }).unref()

async function work({ module, name, given, isList }: Wanted): Promise<Told> {
  const functions = (await import(module)) as Record<string, (given: unknown) => unknown>
  try {
    const made = await functions[name]!(given)
    return { made: isList ? packed(made as unknown[]) : made }
  } catch (fault) {
    // another process knows no class of this one
    const { name: kind, error, reason } = fault as Failure
    return kind === 'Failure' ? { refused: [error, reason] } : { fault: String(fault) }
  }
}

const heard = await buffer(process.stdin)
const length = Number(process.argv[3])
const wanted = deserialize(heard.subarray(0, length)) as Wanted
const told = await work(length < heard.length ? { ...wanted, given: heard.subarray(length) } : wanted)
// what is printed goes its usual way
createWriteStream('', { fd: 3 }).end(serialize(told))
