/** Puts an entry at the end of the list under a key. Copying the list for each of its entries would take ever longer. */
export function addUnder<Key, Entry>(lists: Map<Key, Entry[]>, key: Key, entry: Entry): void {
  const list = lists.get(key)
  if (list) list.push(entry)
  else lists.set(key, [entry])
}
