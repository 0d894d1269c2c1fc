import type { ExtGoogleMap } from './extGoogleMap.ts'

/** A set of things that the map can show, with what it has shown so far. The map knows each control that was made for it. */
export class BaseControl {
  readonly map: ExtGoogleMap

  constructor(map: ExtGoogleMap) {
    this.map = map
    map.controls.push(this)
  }

  getMap(): ExtGoogleMap {
    return this.map
  }

  /** The page is left: nothing that it has drawn or switched on here stays for the next one. */
  clear(): void {}
}
