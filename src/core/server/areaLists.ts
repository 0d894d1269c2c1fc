import { unzipSync } from 'fflate'
import { latinise } from '../../platform/data.ts'
import { fileText, readCsv } from '../../platform/server.ts'
import type { CadastralArea } from '../data/cadastralAreas.ts'

/** Bytes of a table; the office's has some millions. */
const LARGEST = 50 * 2 ** 20

/** The areas of the cadastral office's own list: a zip with one table, whose columns we know by their names. */
export function areasIn(zip: Uint8Array): Map<string, CadastralArea> {
  const [table] = Object.values(unzipSync(zip, { filter: ({ originalSize }) => originalSize < LARGEST }))
  const [head, ...rows] = readCsv(fileText(table ?? new Uint8Array()))
  const column = (name: string) => {
    const at = head?.cells.indexOf(name) ?? -1
    if (at < 0) throw new Error(`The list of cadastral areas has no ${name}`)
    return ({ cells }: { cells: string[] }) => cells[at] ?? ''
  }
  const [code, name, ended] = [column('KU_KOD'), column('KU_NAZEV'), column('PLATNOST_DO')]
  const [townCode, town] = [column('OBEC_KOD'), column('OBEC_NAZEV')]
  const [district, region] = [column('OKRES_NAZEV'), column('KRAJ_NAZEV')]
  const areas = rows
    .filter(row => /^\d{6}$/.test(code(row)) && name(row) && !ended(row))
    .map((row): CadastralArea => {
      // the capital is in no district, so the list repeats its region
      const okres = district(row) === region(row) ? '' : district(row)
      return {
        c_katuz: code(row),
        n_katuz: name(row),
        plain: latinise(name(row)),
        c_obce: townCode(row),
        obec_okres: okres ? `${town(row)} (okres ${okres})` : town(row),
        kraj: region(row),
      }
    })
  if (!areas.length) throw new Error('The list of cadastral areas is empty')
  return new Map(areas.map(area => [area.c_katuz, area]))
}

/** Rows that begin with the code of an area and end with its price; a heading and what is no price are left out. */
export function pricesIn(file: Uint8Array): Map<string, number> {
  const rows = readCsv(fileText(file)).map(({ cells }) => cells.map(cell => cell.trim()).filter(Boolean))
  const prices = new Map<string, number>()
  for (const [code = '', ...others] of rows) {
    if (!/^\d{6}/.test(code)) continue
    const price = Number(
      others
        .at(-1)
        ?.replace(',', '.')
        .replace(/\s*Kč.*$/, ''),
    )
    // land costs up to some dozens of crowns: a year, or half a number, in this place would spoil every tax return
    if (code.length > 6 || price > 200)
      throw new Error(`no code and price, parted by ";": ${[code, ...others].join(';')}`)
    if (price > 0) prices.set(code, price)
  }
  return prices
}
