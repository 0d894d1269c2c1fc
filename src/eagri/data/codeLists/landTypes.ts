/** Kinds of land in the cadastre. */
export const landTypes = [
  { id: '2', text: 'Orná půda' },
  { id: '3', text: 'Chmelnice' },
  { id: '4', text: 'Vinice' },
  { id: '5', text: 'Zahrada' },
  { id: '6', text: 'Ovocný sad' },
  { id: '7', text: 'Trvalý travní porost' },
  { id: '10', text: 'Lesní pozemek' },
  { id: '11', text: 'Vodní plocha' },
  { id: '13', text: 'Zastavěná plocha a nádvoří' },
  { id: '14', text: 'Ostatní plocha' },
  { id: '100', text: 'Stavební pozemek' },
] as const

/**
 * Follows the list above through `as const`, so a new row there widens this type by itself.
 */
export type LandType = (typeof landTypes)[number]

const having =
  (key: 'id' | 'text') =>
  (value: unknown): LandType | undefined => {
    // The number 7 and the text '7' both find permanent grassland, and 'VINICE' finds '4'; null
    // becomes 'null' and matches nothing.
    const wanted = String(value).toLowerCase()
    return landTypes.find(type => type[key].toLowerCase() === wanted)
  }

export const LandTypes = { landTypes, getLandTypeByName: having('text'), getLandTypeById: having('id') }
