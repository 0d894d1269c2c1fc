interface NamedField {
  name?: string | undefined
  land_area?: { ZKOD?: string; CTVEREC?: string } | undefined
}

/** A field without a name is called as its block in the registry. */
export const nameOfField = ({ name, land_area }: NamedField): string =>
  name || [land_area?.CTVEREC, land_area?.ZKOD].filter(Boolean).join(' ')
