/** A file's name that fits on a chip: its beginning and its end tell most. */
export const shortName = (name: string): string => (name.length > 15 ? `${name.slice(0, 6)}...${name.slice(-6)}` : name)
