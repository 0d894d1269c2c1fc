/** What an outside service failed by, for the log: messages may name its address, and that may hold a key. */
export function faultOf(error: unknown): string {
  const { name = 'Error', cause } = error as Partial<Error>
  const { code } = (cause ?? {}) as { code?: unknown }
  return typeof code === 'string' ? `${name} ${code}` : name
}
