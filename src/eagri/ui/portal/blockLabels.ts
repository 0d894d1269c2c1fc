/** The land block that a line of the log is about: its id, and the words that name it. */
export function blockIn(message: string): { id: string; label: string } | undefined {
  const id = /#(\w+)(?=[\s)]|$)/.exec(message)?.[1]
  if (!id) return undefined
  const end = `#${id})`
  const at = message.indexOf(end)
  return { id, label: at < 0 ? message : message.slice(0, at + end.length) }
}
