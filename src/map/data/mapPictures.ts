/** The service of map pictures; what is asked for follows. */
export const MAP_PICTURES = 'https://maps.googleapis.com/maps/api/staticmap?'
