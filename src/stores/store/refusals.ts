let last: unknown

export function noteRefusal(failure: unknown): void {
  console.error(failure)
  last = failure
}

/** Waits for a changing action of `storesStore`, and fails with the server's reason if that refused. */
export async function mustWork(action: Promise<unknown>): Promise<void> {
  if (!(await action)) throw last
}
