// Codes of the state's agrochemical soil tests.

const soils = { t: 'Těžká', s: 'Středně těžká', l: 'Lehká' }

const cultures = {
  2: 'Orná půda',
  3: 'Chmelnice',
  4: 'Vinice',
  6: 'Ovocný sad',
  7: 'Travní porost',
  9: 'Jiná kultura',
  91: 'Školka',
  92: 'Zelinářská zahrada',
  97: 'Rybník',
  98: 'Porost RRD',
  99: 'Zalesněná půda',
}

const ratings = {
  vh: 'Vyhovující',
  d: 'Dobrý',
  v: 'Vysoký',
  vv: 'Velmi vysoký',
  ek: 'Extrémně kyselá',
  silk: 'Silně kyselá',
  k: 'Kyselá',
  slak: 'Slabě kyselá',
  a: 'Alkalická',
  sila: 'Silně alkalická',
}

/** A code without a name is shown as it is. */
const naming =
  (names: Record<string, string>) =>
  <C>(code: C): string | C => {
    const key = String(code).toLowerCase()
    return Object.hasOwn(names, key) ? names[key]! : code
  }

const rating = naming(ratings)

export const AzzpPointsHelper = {
  getTypeOfLAnd: naming(soils),
  getCulture: naming(cultures),
  /** "N" is a low supply of a nutrient, but a neutral reaction of the soil: only the measured factor tells them apart. */
  getRating<C>(code: C, factor?: string | null): string | C {
    if (String(code).toLowerCase() !== 'n' || !factor) return rating(code)
    return /^pH/i.test(factor.trim()) ? 'Neutrální' : 'Nízký'
  },
}
