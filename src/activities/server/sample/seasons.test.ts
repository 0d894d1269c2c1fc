import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { Nitro2016 } from '../../../core/data/nitrateLimits.ts'
import { Units } from '../../../core/data/units.ts'
import { seasons } from './seasons.ts'

interface Fertiliser {
  CH_N: number
  NS?: { KOEF: number }[]
}
interface Protection {
  ROZHODNUTI: { POUZITI: { PLODINA: string; SO: string }[] }[]
}
const register = <E>(name: string) => {
  const file = join(import.meta.dirname, '../../../eagri/server/codeLists/sample', `${name}.json`)
  return new Map(
    (JSON.parse(readFileSync(file, 'utf8')) as (E & { _id?: string; ID?: string })[]).map(entry => [
      entry._id ?? entry.ID,
      entry,
    ]),
  )
}
const fertilisers = register<Fertiliser>('fertilizers')
const protections = register<Protection>('protections')

/** How the register names each crop, or the land it grows on. */
const called: Record<string, RegExp> = {
  105: /pšenice ozimá|obilniny/,
  97: /ječmen ozimý|obilniny/,
  96: /ječmen jarní|obilniny/,
  417: /hrách/,
  260: /řepka/,
  433: /kukuřice|orná půda/,
}

describe.each(Object.keys(called))('the season of crop %s', crop => {
  const inputs = seasons[crop]!.flatMap(pass => (pass.inputs ?? []).map(input => ({ ...input, on: pass.on })))

  test('keeps within the nitrogen that it may have', () => {
    const given = inputs.flatMap(({ input_id = '', dose = 0, dose_unit = '' }) => {
      const { CH_N = 0, NS } = fertilisers.get(input_id ?? '') ?? {}
      return (Units.convert(dose_unit ?? '', 'kg/ha', dose ?? 0) ?? 0) * (CH_N / 100) * ((NS?.[0]?.KOEF ?? 100) / 100)
    })
    const kilos = given.reduce((sum, each) => sum + each, 0)
    expect(kilos).toBeGreaterThan(20)
    expect(kilos).toBeLessThanOrEqual(Nitro2016.findNitroLimit(crop, {}, 1)!)
  })

  test('is sprayed with what is approved for it', () => {
    for (const { input_type, input_id, protection } of inputs) {
      if (input_type !== 'protection') continue
      const uses = protections.get(input_id ?? '')!.ROZHODNUTI.flatMap(decision => decision.POUZITI)
      expect(uses.filter(use => called[crop]!.test(use.PLODINA)).map(use => use.SO)).toContain(
        protection?.targetOrganism,
      )
    }
  })
})
