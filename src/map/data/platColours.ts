/** What a parcel's hatching says. */
export const platColours = {
  plain: '#dddddd',
  /** On a property sheet that somebody has added. */
  sheet: '#0092ff',
  /** The farm's own, or in a lease that runs. */
  held: '#00CE00',
  /** Only in leases that have ended. */
  ended: '#DD0000',
  selected: '#af12ff',
} as const
