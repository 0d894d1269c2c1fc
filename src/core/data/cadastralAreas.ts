/** A cadastral area as the cadastral office lists it. */
export interface CadastralArea {
  /** Code and name; no two have the same. */
  c_katuz: string
  n_katuz: string
  /** The name without accents and capitals. */
  plain: string
  /** Code of the municipality, and its name with that of the district. */
  c_obce: string
  obec_okres: string
  /** The region, as "Kraj Vysočina". */
  kraj: string
  /** Of the municipality, where anybody has told. */
  inhabitants?: number
}

interface AreaRegister {
  /** By their codes; empty until the office's list has been fetched. */
  areas(): ReadonlyMap<string, CadastralArea>
  landPrice(code: string, year: number): number | undefined
}

let known: AreaRegister = { areas: () => new Map(), landPrice: () => undefined }
export const useAreaRegister = (register: AreaRegister): void => void (known = register)

// The server alone knows them. Browsers ask it for a few.

/** All that the caller's farm may choose from. */
export const cadastralAreas = (): CadastralArea[] => [...known.areas().values()]
export const cadastralArea = (code: string): CadastralArea | undefined => known.areas().get(code)
/** Mean price of farmland in an area, Kč for a square metre, as the decree for that year has it. */
export const landPrice = (code: string, year: number): number | undefined => known.landPrice(code, year)
