import { cadastralArea, landPrice } from '../../core/data/cadastralAreas.ts'
import { taxOffices } from '../data/tables/codeLists.ts'

/** What the tax asks of a cadastral area, as far as the registers tell it; the return asks for the rest. */
export interface TaxArea {
  c_katuz: string
  n_katuz: string
  /** Code of the regional tax office. */
  c_ufo: string | undefined
  /** Mean price of farmland, Kč for a square metre. */
  price: number | undefined
  inhabitants: number | undefined
}

/** The name is what the farm's own records say, where the area isn't listed. */
export function taxArea(c_katuz: string, year: number, name = ''): TaxArea {
  const listed = cadastralArea(c_katuz)
  return {
    c_katuz,
    n_katuz: listed?.n_katuz ?? name,
    c_ufo: listed && taxOffices.find(({ kraj }) => kraj === listed.kraj)?.c_ufo,
    price: landPrice(c_katuz, year),
    inhabitants: listed?.inhabitants,
  }
}
