/**
 * Keeps named listeners for any object and calls them in turn. A Listener enters itself in the
 * shared table as it is constructed, and trigger calls what the table holds for that object and
 * name. The table alone decides whether a listener is live: taking an entry out, singly or by
 * clearing, is enough to silence it.
 */
type Handler = (...args: never[]) => unknown

/** Listeners are kept beside their object, as callers also listen to objects that are not of this map. */
const listeners = new WeakMap<object, Map<string, Set<Listener>>>()

class Listener implements google.maps.MapsEventListener {
  private readonly instance: object
  private readonly name: string
  private readonly handler: Handler
  private readonly once: boolean

  constructor(instance: object, name: string, handler: Handler, once: boolean) {
    this.instance = instance
    this.name = name
    this.handler = handler
    this.once = once
    const names = listeners.get(instance) ?? new Map<string, Set<Listener>>()
    listeners.set(instance, names)
    // A Set runs in the order of adding, so handlers are called in that order. The same handler
    // added twice makes two listeners and is called twice.
    names.set(name, (names.get(name) ?? new Set()).add(this))
  }

  call(args: unknown[]) {
    if (!listeners.get(this.instance)?.get(this.name)?.has(this)) return // removed by a listener before it
    // Taken out before the handler runs, so a handler that triggers the same event again is not
    // called a second time.
    if (this.once) this.remove()
    ;(this.handler as (...args: unknown[]) => unknown).apply(this.instance, args)
  }

  remove() {
    const names = listeners.get(this.instance)
    const others = names?.get(this.name)
    others?.delete(this)
    if (!others?.size) names?.delete(this.name)
    if (!names?.size) listeners.delete(this.instance)
  }
}

export const event = {
  addListener(instance: object, name: string, handler: Handler): google.maps.MapsEventListener {
    return new Listener(instance, name, handler, false)
  },

  addListenerOnce(instance: object, name: string, handler: Handler): google.maps.MapsEventListener {
    return new Listener(instance, name, handler, true)
  },

  removeListener(listener: google.maps.MapsEventListener | null | undefined) {
    listener?.remove()
  },

  clearListeners(instance: object, name: string) {
    listeners.get(instance)?.delete(name)
  },

  clearInstanceListeners(instance: object) {
    listeners.delete(instance)
  },

  hasListeners(instance: object, name: string): boolean {
    return !!listeners.get(instance)?.get(name)?.size
  },

  trigger(instance: object, name: string, ...args: unknown[]) {
    const called = listeners.get(instance)?.get(name)
    // The copy keeps listeners that a handler adds out of this round; a Set would go on to them.
    // Those removed meanwhile are still in the copy, and call() skips them.
    if (called) for (const listener of [...called]) listener.call(args)
  },
}
