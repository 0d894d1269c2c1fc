/*
 * Runs filledBySheet as a chain, with the lease that one call returns going into the next, and
 * checks which lenders the lease then has and which part of a parcel it covers. Owners are built
 * by hand in the form that the picks take, while the property sheets go through extractOf first.
 * The casts to never let a fixture hold just the fields that a test needs.
 */
import { expect, test } from 'vitest'
import type { CadastralOwner } from '../../cadastre/data/cuzkData.ts'
import { extractOf } from '../../cadastre/data/extracts.ts'
import { filledBySheet } from './filledBySheet.ts'
import type { Rental } from './rentals.ts'

/**
 * Heirs share surname and rc6, so just the first name and rc7 tell them apart.
 */
const heir = (jmeno: string, rc7: string): CadastralOwner =>
  ({ jmeno: [jmeno], prijmeni: ['Marková'], rc6: ['601224'], rc7: [rc7], podil: '1/3' }) as never
const spouses = {
  bsm1_jmeno: ['Karel'],
  bsm1_prijmeni: ['Vaněk'],
  bsm2_jmeno: ['Anna'],
  bsm2_prijmeni: ['Vaňková'],
  rc6: ['500101', '505202'],
  rc7: ['111', '222'],
} as never
const firm = { nazev: ['Agro'], ico: ['00045675'] } as never

test('each owner of the land that is picked comes to the lease, and none twice', () => {
  let lease: Partial<Rental> = { lenders: [{ name: 'Lenka Marková', phone: '602' }] as never }
  // Each pick replaces the lease, so the expectations below depend on their order.
  const pick = (owner: CadastralOwner, fillAll = false) => {
    lease = filledBySheet(lease, { propertySheet: {}, owner, fillAll })
    return lease.lenders!.map(({ name, company_name, personal_id }) => name ?? `${company_name}${personal_id ?? ''}`)
  }
  expect(pick(heir('Lenka', '1'))).toEqual(['Lenka Marková'])
  // The typed lender is completed, not replaced: the phone stays, and the id is joined from rc6
  // and rc7.
  expect(lease.lenders![0]).toMatchObject({ phone: '602', personal_id: '601224/1' })
  expect(pick(heir('Božena', '2'))).toEqual(['Lenka Marková', 'Božena Marková'])
  expect(pick(heir('Božena', '2'))).toHaveLength(2)
  expect(pick(spouses).slice(2)).toEqual(['Karel Vaněk', 'Anna Vaňková'])
  // Two heirs, two spouses and the firm make five.
  expect(pick(firm)).toHaveLength(5)
  // With fillAll the owners picked take the place of all former lenders.
  expect(pick(spouses, true)).toEqual(['Karel Vaněk', 'Anna Vaňková'])
})

test('land of several owners is leased as far as they have been added, a father beside his son', () => {
  const propertySheet = extractOf({
    LIST_TEXT: {
      TEXTY: {
        ZAHLAVI_LV: { KATASTR_UZEMI: { nazev: 'Lhota', kod: '643205' } },
        POZEMKY: { PARCELA: { PAR_IDENT: { parcela: { id: '1', par_cis: '9' } }, VYMERA_PARCELY: '20277' } },
      },
    },
  })
  // All have the same name here, so a match by name alone would merge father and son.
  const krejci = (rc7: string, podil: string) => ({ ...heir('Miroslav', rc7), podil })
  const parts: unknown[] = []
  let lease: Partial<Rental> = {}
  // 1/2 and 1/6 make 2/3, the repeated owner adds nothing, and the last 1/3 makes the whole.
  for (const owner of [krejci('1', '1/2'), krejci('2', '1/6'), krejci('2', '1/6'), krejci('3', '1/3')]) {
    lease = filledBySheet(lease, { propertySheet, owner, fillAll: false })
    parts.push(lease.plats![0]!.part)
  }
  expect(parts).toEqual(['1/2', '2/3', '2/3', '1/1'])
  expect(lease.lenders).toHaveLength(3)
})

const third = (jmeno: string, rc7: string) => ({
  PODIL: { citatel: '1', jmenovatel: '3' },
  VLA_IDENT: { oprav_subjekt: { id: rc7, jmeno, prijmeni: 'Marková', rc6: '601224', rc7 } },
})
const sheetOfHeirs = extractOf({
  LIST_TEXT: {
    TEXTY: {
      ZAHLAVI_LV: { KATASTR_UZEMI: { nazev: 'Lhota', kod: '643205' } },
      VLASTNICI_JINI_OPRAVNENI: {
        TYP_VZTAHU: { SUBJEKTY: { SUBJEKT: [third('Lenka', '1'), third('Božena', '2'), third('Eva', '3')] } },
      },
      POZEMKY: { PARCELA: { PAR_IDENT: { parcela: { id: '1', par_cis: '9' } }, VYMERA_PARCELY: '20277' } },
    },
  },
})

// Each row has the names typed before the first pick, those typed after it, and the part expected
// after either pick. Two typed heirs count at once, 1/3 + 1/3 = 2/3, despite a title; a surname
// put first must match too. Eva is never added, so no row reaches 1/1.
test.each([
  ['before the first is picked', ['Lenka Marková', 'Ing. Božena Marková'], [], ['2/3', '2/3']],
  ['after the first was picked', [], ['Marková Božena'], ['1/3', '2/3']],
  ['only in part', ['Lenka Marková'], [], ['1/3', '2/3']],
])('shares add up when the owners were typed %s', (_, typed, later, parts) => {
  const named = (names: string[]) => names.map(name => ({ type: 'FO', name })) as Rental['lenders']
  const pick = (lease: Partial<Rental>, owner: CadastralOwner) =>
    filledBySheet(lease, { propertySheet: sheetOfHeirs, owner, fillAll: false })
  const first = pick({ lenders: named(typed) }, heir('Lenka', '1'))
  const second = pick({ ...first, lenders: [...first.lenders, ...named(later)] }, heir('Božena', '2'))
  // A repeated pick must change neither the part nor the two lenders.
  const again = pick(second, heir('Božena', '2'))
  expect([first, second].map(({ plats }) => plats[0]!.part)).toEqual(parts)
  expect([again.plats[0]!.part, again.lenders.length]).toEqual([parts[1], 2])
})
