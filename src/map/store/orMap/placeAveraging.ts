import type { TrackerRecord } from '../../data/trackers.ts'

const MOST = 30

/** A place that does not move is shown in the middle of where its unit believes it to be. */
export class PlaceAveraging {
  private readonly shown = new Map<string, TrackerRecord[]>()

  next(machineId: string, position: TrackerRecord): TrackerRecord {
    const earlier = this.shown.get(machineId) ?? []
    const all = [position, ...earlier]
    const mean = (axis: 'lat' | 'lng') => all.reduce((sum, each) => sum + (each[axis] ?? 0), 0) / all.length
    const averaged = earlier.length ? { ...position, lat: mean('lat'), lng: mean('lng') } : position
    this.shown.set(machineId, [...earlier, averaged].slice(-MOST))
    return averaged
  }
}

/** Which machines the next question is about: all of them after a change of the view, else a part at a time. */
export class Slices {
  readonly count: number
  private turn = 0
  private offset = 0

  /** Up to five seconds between two looks at a machine all are asked for together. */
  constructor(period: number) {
    this.count = period < 5000 ? 1 : 5
  }

  take<T>(all: readonly T[], whole: boolean): { items: T[]; done: () => void } {
    if (this.turn === this.count) this.turn = this.offset = 0
    const { offset } = this
    const isLast = this.turn === this.count - 1
    const size = whole ? all.length : isLast ? all.length - offset : Math.round(all.length / this.count)
    const items = whole ? [...all] : all.slice(offset, offset + size)
    const done = () => {
      if (whole) return
      this.turn++
      this.offset = offset + size
    }
    return { items, done }
  }
}
