/** A cadastral area with what land tax asks of it. */
export interface CadastralArea {
  /** Code and name. */
  c_katuz: string
  n_katuz: string
  /** Code of the municipality, and its name with that of the district. */
  c_obce: string
  obec_okres: string
  /** Regional tax office and its workplace. */
  c_ufo: string
  c_pracufo: string
  /** Mean price of farmland, Kč for a square metre. */
  price: number
  /** Of the municipality. */
  inhabitants: number
}

const area =
  (c_obce: string, obec_okres: string, inhabitants: number, c_pracufo = '2901') =>
  (c_katuz: string, n_katuz: string, price: number): CadastralArea => ({
    c_katuz,
    n_katuz,
    c_obce,
    obec_okres,
    c_ufo: '460',
    c_pracufo,
    price,
    inhabitants,
  })

const lhota = area('587001', 'Horní Lhota (okres Jihlava)', 412)
const lower = area('587002', 'Dolní Lhota (okres Jihlava)', 268)

/** The sample village and those around it. All of it is invented: codes, prices and people. */
export const cadastralAreas: readonly CadastralArea[] = [
  lhota('643205', 'Horní Lhota', 5.87),
  lower('643211', 'Dolní Lhota', 5.42),
  area('587010', 'Bezděkov nad Jihlávkou (okres Jihlava)', 154)('601187', 'Bezděkov nad Jihlávkou', 6.13),
  lower('607916', 'Borovina u Lhoty', 4.98),
  area('587014', 'Doubravka u Jihlavy (okres Jihlava)', 731)('618420', 'Doubravka u Jihlavy', 6.74),
  area('587021', 'Hlubočky na Vysočině (okres Jihlava)', 95)('643220', 'Hlubočky na Vysočině', 4.31),
  lhota('650331', 'Javorník u Lhoty', 3.96),
  area('587033', 'Kamenný Dvůr (okres Jihlava)', 187)('668754', 'Kamenný Dvůr', 5.05),
  area('590112', 'Lipník nad Brtnicí (okres Třebíč)', 1246, '2911')('685119', 'Lipník nad Brtnicí', 7.22),
  lhota('700425', 'Nová Ves u Lhoty', 5.61),
  area('587048', 'Podlesí u Jihlavy (okres Jihlava)', 322)('722308', 'Podlesí u Jihlavy', 4.67),
  area('590127', 'Rácov u Kamenice (okres Třebíč)', 508, '2911')('736112', 'Rácov u Kamenice', 6.9),
  lower('748926', 'Skalka u Lhoty', 3.58),
  area('587055', 'Studénky na Vysočině (okres Jihlava)', 119)('761033', 'Studénky na Vysočině', 4.12),
  area('587062', 'Zálesí u Třešti (okres Jihlava)', 276)('789540', 'Zálesí u Třešti', 5.19),
]

export const cadastralArea = (code: string): CadastralArea | undefined =>
  cadastralAreas.find(({ c_katuz }) => c_katuz === code)
