interface Asked extends Omit<RequestInit, 'signal'> {
  /** Milliseconds for the whole answer. */
  patience: number
  /** Of the largest answer that is taken. */
  megabytes?: number
}

/**
 * What an outside service answers, once all of it is here: one that never ends fills no memory. What is said to a service,
 * which may be a farm's password, is for its own address alone, so it follows no service elsewhere.
 */
export async function download(url: string, { patience, megabytes = 20, ...asked }: Asked): Promise<Response> {
  const response = await fetch(url, {
    redirect: asked.body ? 'error' : 'follow',
    ...asked,
    signal: AbortSignal.timeout(patience),
  })
  const parts: Uint8Array[] = []
  let size = 0
  for await (const part of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    size += part.length
    if (size > megabytes * 2 ** 20) throw new Error(`The answer has more than ${megabytes} MB`)
    parts.push(part)
  }
  const { status, statusText, headers } = response
  return new Response(size ? Buffer.concat(parts) : null, { status, statusText, headers })
}
