import type { ExtGoogleMap } from './extGoogleMap.ts'

/** A set of things that the map can show, with what it has shown so far. */
export class BaseControl {
  readonly map: ExtGoogleMap

  constructor(map: ExtGoogleMap) {
    this.map = map
  }

  getMap(): ExtGoogleMap {
    return this.map
  }
}
