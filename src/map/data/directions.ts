/** Where a navigation program takes over. */
const DIRECTIONS = 'https://www.google.com/maps/dir/?api=1&'

export const directionsTo = ({ lat, lng }: { lat: number; lng: number }): string =>
  `${DIRECTIONS}destination=${lat},${lng}&`
