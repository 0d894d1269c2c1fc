import type { Firm } from './ares.ts'

/** The firms of the sample village, as the register would give them. */
export const sampleFirms: readonly Firm[] = [
  {
    ico: '00045675',
    obchodniJmeno: 'Agro Vysočina s.r.o.',
    dic: 'CZ00045675',
    sidlo: {
      nazevUlice: 'Havlíčkova',
      cisloDomovni: 112,
      cisloOrientacni: 5,
      nazevCastiObce: 'Jihlava',
      nazevObce: 'Jihlava',
      psc: 58601,
    },
  },
  {
    ico: '12345679',
    obchodniJmeno: 'Zemědělské družstvo Dolní Lhota',
    dic: 'CZ12345679',
    sidlo: { cisloDomovni: 48, nazevCastiObce: 'Dolní Lhota', nazevObce: 'Dolní Lhota', psc: 58813 },
  },
  {
    ico: '76543218',
    obchodniJmeno: 'Karel Beneš',
    sidlo: { nazevUlice: 'Nádražní', cisloDomovni: 27, nazevCastiObce: 'Okříšky', nazevObce: 'Okříšky', psc: 67521 },
  },
]
