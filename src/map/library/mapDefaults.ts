export const CENTER_CZ = { lat: 49.612332, lng: 15.69772 }
/** Shows the whole country. */
export const ZOOM_ALL_CZ = 8

/** The page's header takes 56 pixels of a narrow window. */
export const headerHeight = (): number => (window.innerWidth <= 600 ? 56 : 64)
