/*
 * Makes up owners for the sheets of a sample cadastre. Sheets of municipalities and the state get
 * fixed rights from publicSheets, while ownersOf draws a person, a couple, heirs or a firm for the
 * others. All its draws come from one sequence that the sheet's number starts, so the order of
 * calls is part of the result: a draw added or moved changes the owners that follow it.
 */
import type { Written } from '../../data/extracts.ts'
import { chances } from './land.ts'

/** Whom a right on a property sheet belongs to, as extracts describe him. */
export type Subject = { readonly id: string } & { readonly [name: string]: Written }
export interface Entitled {
  subject: Subject
  /**
   * Set for heirs only, as one of so many parts: [1, 4] is a quarter.
   */
  share?: readonly [part: number, whole: number]
}
/** A kind of right with those who have it. */
export interface Right {
  name: string
  entitled: Entitled[]
}

/**
 * Each pair has the man's form first and the woman's second. Owners are named by that position, so
 * both forms are needed even where they are alike.
 */
const families = [
  'Novák Nováková, Svoboda Svobodová, Dvořák Dvořáková, Kratochvíl Kratochvílová, Šimek Šimková, Bartoš Bartošová',
  'Beneš Benešová, Veselý Veselá, Horák Horáková, Pokorný Pokorná, Marek Marková, Pospíšil Pospíšilová, Hájek Hájková',
  'Jelínek Jelínková, Krejčí Krejčí, Vaněk Vaňková, Fiala Fialová, Sedláček Sedláčková, Zeman Zemanová, Kolář Kolářová',
].flatMap(line => line.split(', ').map(names => names.split(' ') as [string, string]))
const men = 'Josef Jan Václav František Karel Jiří Miroslav Zdeněk Petr Tomáš Antonín Ladislav Stanislav Martin'.split(
  ' ',
)
const women = 'Marie Anna Jana Věra Eva Hana Ludmila Božena Jarmila Lenka Alena Růžena Zdeňka Kateřina'.split(' ')

const homes = [
  { obec: 'Horní Lhota', psc: '58801' },
  { obec: 'Dolní Lhota', psc: '58802' },
  { obec: 'Jihlava', psc: '58601', nazev_ulice: 'Brněnská', cislo_orientacni: '7' },
  { obec: 'Praha', psc: '14000', nazev_ulice: 'Na Pankráci', cislo_orientacni: '12a', mestska_cast: 'Praha 4' },
] as const

const seat = (obec: string, cislo_domovni: string, psc = '58801') => ({ obec, cislo_domovni, psc, cp_ce: '1' })
/**
 * The id is 9 before the eight digits of ico, nine in all, so it can't meet the ten-digit ids that
 * ownersOf draws.
 */
const firm = (ico: string, nazev: string, adresa: Written): Subject => ({ id: `9${ico}`, nazev, ico, adresa })

/** The sample farm itself. */
export const OUR_ID = '27481531'

const firms = [
  firm(OUR_ID, 'Farma Horní Lhota', seat('Horní Lhota', '64')),
  firm('00045675', 'Agro Vysočina s.r.o.', { ...seat('Jihlava', '1830', '58601'), nazev_ulice: 'Žižkova' }),
  firm('12345679', 'Zemědělské družstvo Dolní Lhota', seat('Dolní Lhota', '12', '58802')),
]
const state: Subject = { id: '900000001', nazev: 'Česká republika' }
const forests = firm('99000001', 'Správa lesů Vysočina', seat('Jihlava', '4512', '58601'))
const landOffice = firm('99000002', 'Pozemkový úřad Jihlava', seat('Jihlava', '217', '58601'))

const OWNED = 'Vlastnické právo'
const MANAGED = 'Příslušnost hospodařit s majetkem státu'

/** Land of the state has an owner, and somebody who looks after it. */
const ofState = (manager: Subject): Right[] => [
  { name: OWNED, entitled: [{ subject: state }] },
  { name: MANAGED, entitled: [{ subject: manager }] },
]

/** Sheets that stand for themselves; all others belong to people and firms. */
export const publicSheets = {
  municipality: (name: string): Right[] => [
    {
      name: OWNED,
      entitled: [{ subject: firm(name === 'Horní Lhota' ? '99000010' : '99000011', `Obec ${name}`, seat(name, '1')) }],
    },
  ],
  forests: () => ofState(forests),
  landOffice: () => ofState(landOffice),
}

/** Birth numbers can be divided by eleven, and these can't: they are nobody's. */
function birthNumber(chance: () => number, isWoman: boolean): [string, string] {
  const two = (value: number) => String(value).padStart(2, '0')
  const [year, month, day] = [40 + chance() * 55, 1 + chance() * 12, 1 + chance() * 28].map(Math.floor) as [
    number,
    number,
    number,
  ]
  // A woman's month is raised by 50: 7 March 1962 gives 620307 for a man and 625307 for her.
  const born = two(year) + two(month + (isWoman ? 50 : 0)) + two(day)
  const end = 1000 + Math.floor(chance() * 8000)
  // Of two neighbouring numbers at most one divides by eleven, so adding one is enough: 400101
  // with 1003 makes 4001011003, which is 11 times 363728273, and 1003 becomes 1004. The end keeps
  // its four digits.
  return [born, String(Number(`${born}${end}`) % 11 ? end : end + 1)]
}

/** Who owns the land of families and firms, the same for a sheet at every run. */
export function ownersOf(sheet: number): Right[] {
  const chance = chances(sheet * 7919)
  for (let i = 0; i < 5; i++) chance() // small seeds begin with small numbers
  const one = <T>(list: readonly T[]): T => list[Math.floor(chance() * list.length)]!
  const id = () => String(1_000_000_000 + Math.floor(chance() * 8e9))
  const home = () => ({ ...one(homes), cislo_domovni: String(1 + Math.floor(chance() * 140)), cp_ce: '1' })

  const person = (family = one(families)): Subject => {
    const isWoman = chance() < 0.5
    const [rc6, rc7] = birthNumber(chance, isWoman)
    const [jmeno, prijmeni] = [one(isWoman ? women : men), family[isWoman ? 1 : 0]]
    return { id: id(), jmeno, prijmeni, rc6, rc7, adresa: home() }
  }
  const spouses = (): Subject => {
    const [his, hers] = one(families)
    // Both spouses are one subject, so their numbers become lists, the man's first, in step with
    // bsm1 and bsm2.
    const numbers = [birthNumber(chance, false), birthNumber(chance, true)]
    return {
      id: id(),
      bsm1_jmeno: one(men),
      bsm1_prijmeni: his,
      bsm2_jmeno: one(women),
      bsm2_prijmeni: hers,
      rc6: numbers.map(([born]) => born),
      rc7: numbers.map(([, end]) => end),
      adresa: home(),
    }
  }
  const heirs = (): Entitled[] => {
    const family = one(families)
    // Each row has the denominators of one whole: [2, 6, 6, 6] is a half and three sixths. A new
    // row must add up to one as well.
    const shares = one([
      [2, 2],
      [2, 4, 4],
      [3, 3, 3],
      [2, 6, 6, 6],
    ])
    return shares.map(whole => ({ subject: person(family), share: [1, whole] }))
  }

  // One draw settles the kind: 0.45 is already a couple, 0.7 means heirs, and from 0.9 on it is a
  // firm, the sample farm among them.
  const kind = chance()
  const entitled =
    kind < 0.45
      ? [{ subject: person() }]
      : kind < 0.68
        ? [{ subject: spouses() }]
        : kind < 0.9
          ? heirs()
          : [{ subject: one(firms) }]
  return [{ name: OWNED, entitled }]
}
