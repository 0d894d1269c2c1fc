/*
 * Stores values as plain members of an object and triggers an event when one is changed through
 * `set`. A key can be bound to a key of another object: reads and writes through `get` and `set`
 * then go to that object, and its change events are passed on under this object's own key. Lists
 * build on this with events that carry an index, and call their watchers before their listeners.
 */
import { event } from './events.ts'

type Binding = { target: google.maps.MVCObject; key: string; listener: google.maps.MapsEventListener }

/** An object whose values can be watched. They are its own members too: `marker.position` is `marker.get('position')`. */
export class MVCObject implements google.maps.MVCObject {
  private bindings?: Map<string, Binding>

  /** What a kind of object does when one of its values has changed. */
  protected changed?(key: string): void

  get(key: string): unknown {
    const binding = this.bindings?.get(key)
    return binding ? binding.target.get(binding.key) : (this as Record<string, unknown>)[key]
  }

  set(key: string, value: unknown) {
    const binding = this.bindings?.get(key)
    if (binding) return binding.target.set(binding.key, value)
    ;(this as Record<string, unknown>)[key] = value
    // The value is stored by now, so a listener that calls `get` sees the new one.
    this.notify(key)
  }

  setValues(values?: object | null) {
    for (const [key, value] of Object.entries(values ?? {})) this.set(key, value)
  }

  notify(key: string) {
    this.changed?.(key)
    // Listeners come after the object's own reaction. The name is in lower case, so `strokeColor`
    // triggers `strokecolor_changed`, the form that `bindTo` listens for.
    event.trigger(this, `${key.toLowerCase()}_changed`)
  }

  addListener(name: string, handler: (...args: never[]) => unknown): google.maps.MapsEventListener {
    return event.addListener(this, name, handler)
  }

  /**
   * A key has one binding at a time, so an earlier one is dropped first. `follow` also copies the
   * target's value into this object's own member, so the last copy remains readable after
   * `unbind`.
   */
  bindTo(key: string, target: google.maps.MVCObject, targetKey?: string | null, noNotify?: boolean) {
    this.unbind(key)
    const other = targetKey ?? key
    const follow = () => {
      ;(this as Record<string, unknown>)[key] = target.get(other)
      this.notify(key)
    }
    const listener = event.addListener(target, `${other.toLowerCase()}_changed`, follow)
    this.bindings ??= new Map()
    this.bindings.set(key, { target, key: other, listener })
    if (!noNotify) follow()
  }

  unbind(key: string) {
    this.bindings?.get(key)?.listener.remove()
    this.bindings?.delete(key)
  }

  unbindAll() {
    for (const key of this.bindings?.keys() ?? []) this.unbind(key)
  }
}

/** A list that tells of every change. Shapes follow it by `watch`, which no clearing of listeners can cut off. */
export class MVCArray<T = unknown> extends MVCObject implements google.maps.MVCArray<T> {
  private readonly items: T[]
  private readonly watchers = new Set<() => void>()

  constructor(items: T[] = []) {
    super()
    this.items = items
  }

  watch(watcher: () => void): () => void {
    this.watchers.add(watcher)
    return () => this.watchers.delete(watcher)
  }

  getAt(index: number): T {
    return this.items[index] as T
  }

  /**
   * This is the list itself, not a copy: changes made directly to it reach neither watchers nor
   * listeners.
   */
  getArray(): T[] {
    return this.items
  }

  getLength(): number {
    return this.items.length
  }

  forEach(callback: (item: T, index: number) => void) {
    this.items.forEach((item, i) => callback(item, i))
  }

  setAt(index: number, item: T) {
    if (index >= this.items.length) return this.insertAt(index, item)
    const previous = this.items[index]
    this.items[index] = item
    this.tell('set_at', index, previous)
  }

  insertAt(index: number, item: T) {
    // With two items, inserting at 4 first stretches the list to length 4, leaving 2 and 3 empty,
    // and ends with length 5.
    if (index > this.items.length) this.items.length = index
    this.items.splice(index, 0, item)
    this.tell('insert_at', index)
  }

  removeAt(index: number): T {
    const [removed] = this.items.splice(index, 1)
    this.tell('remove_at', index, removed)
    return removed as T
  }

  push(item: T): number {
    this.insertAt(this.items.length, item)
    return this.items.length
  }

  pop(): T {
    return this.removeAt(this.items.length - 1)
  }

  clear() {
    while (this.items.length) this.pop()
  }

  private tell(name: string, ...details: unknown[]) {
    // Goes through a copy, because a watcher may stop and add watchers while it runs, and a Set
    // would also visit the added ones, without end if each run adds another.
    for (const watcher of [...this.watchers]) watcher()
    event.trigger(this, name, ...details)
  }
}
