/** The classes of the map, from the map service or from our own engine. They are there once a map has been asked for. */
export let maps: typeof google.maps

export function useMaps(classes: typeof google.maps): void {
  maps = classes
}

/** A position as the map holds it. */
export type LatLng = google.maps.LatLng
