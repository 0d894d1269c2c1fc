type Observer<T> = (value: T) => void

/** A list of functions that are told of every new value, in the order in which they asked for it. */
export class Observable<T = unknown> {
  observers: readonly Observer<T>[] = []

  subscribe(observer: Observer<T>): void {
    this.observers = [...this.observers, observer]
  }

  unsubscribe(observer: Observer<T>): void {
    this.observers = this.observers.filter(other => other !== observer)
  }

  unsubscribeAll(): void {
    this.observers = []
  }

  /** Who comes or goes while a value is being told counts from the next one on. */
  notify(value: T): void {
    for (const observer of this.observers) observer(value)
  }
}
