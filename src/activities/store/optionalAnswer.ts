import { call } from '../../platform/data.ts'

interface Fault {
  error?: unknown
  reason?: unknown
}

/** The answer of an area that an edition may do without; nothing where it is missing. */
export async function ifThere<T>(name: string, ...args: unknown[]): Promise<T | undefined> {
  try {
    return (await call(name, ...args)) as T
  } catch (failure) {
    const { error, reason } = failure as Fault
    if (error !== 404 || reason !== 'common.unknownMethod') console.error(failure)
    return undefined
  }
}
