import type { ExtGoogleMap } from './extGoogleMap.ts'

/** The editors are handed a bare map; here they find who keeps its shapes and its places to snap to. */
const owners = new WeakMap<google.maps.Map, ExtGoogleMap>()

export function setOwner(map: google.maps.Map, owner: ExtGoogleMap): void {
  owners.set(map, owner)
}

export const ownerOf = (map: google.maps.Map): ExtGoogleMap | undefined => owners.get(map)
