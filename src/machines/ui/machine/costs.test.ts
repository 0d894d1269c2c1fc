// @vitest-environment jsdom
import { beforeEach, expect, test } from 'vitest'
import { startMirror } from '../../../platform/browser.ts'
import { copy, unchangedSince } from '../../../platform/data.ts'
import { saveCosts } from './costs.ts'

beforeEach(() => startMirror())

const norm = (activity_type: string, consumption: number) => ({ activity_type, consumption, aggregation_width: 3 })
const linear = { depreciation_type: 'linear', first_year_coefficient: 11, next_year_coefficient: 22.25 }
const bought = {
  ...linear,
  purchase_date: new Date('2015-05-01'),
  purchase_price: 100_000,
  increased_coefficient: 22.25,
}
const began = {
  fuel_cons: [norm('tilling_2', 18), norm('planting', 6)],
  m_implements: [{ implement_id: 'pluh', consumption: 20 }],
  amortization: bought,
  transport_fuel_consumption: 30,
}
/**
 * The keys are those of `began`, but the values are left open, so a test may pass any shape for a
 * field.
 */
type Costs = Partial<Record<keyof typeof began, unknown>>

/** One saves his costs after a colleague has saved hers; both had opened the same. */
async function save(mine: Costs, hers: Costs, opened = began) {
  // Her changes are in the stored record before `saveCosts` starts, so the first sending already
  // meets them.
  const stored = { _id: 'zetor', ...copy(opened), ...hers }
  const edited: Record<string, unknown> = {}
  // What stood before is given for the changed fields alone, and from the values both had opened,
  // not from hers.
  const before = Object.fromEntries(Object.keys(mine).map(field => [field, opened[field as keyof Costs]]))
  const saving = saveCosts(
    { changes: mine, before },
    {
      async send({ before: known, ...costs }) {
        // The check stands before the assignment, so a refused sending stores nothing. `saveCosts`
        // takes the colleague's values from the details of the refusal and sends again with them
        // as the known state.
        unchangedSince(stored, known as Record<string, unknown>, costs)
        Object.assign(stored, costs)
      },
      edit: (field, value) => void (edited[field] = value),
    },
  )
  // A save that went through gives undefined here and a refused one gives its failure, so a test
  // can look at the refusal and at what was stored in spite of it.
  const refusal = await saving.catch((failure: unknown) => failure)
  return { stored, edited, refusal }
}

test('two people who change different norms and figures both keep their own', async () => {
  const { stored, refusal } = await save(
    {
      fuel_cons: [norm('tilling_2', 19), norm('planting', 6)],
      m_implements: [...began.m_implements, { implement_id: 'brány', consumption: 8 }],
      amortization: { ...bought, purchase_price: 200_000 },
    },
    {
      fuel_cons: [norm('tilling_2', 18), norm('planting', 7)],
      m_implements: [{ implement_id: 'pluh', consumption: 21 }],
      amortization: { ...bought, first_year_coefficient: 20 },
    },
  )
  expect(refusal).toBeUndefined()
  // Rows pass through `createOrUpdateFuelCons` before they are merged, so only these two norms are
  // looked for, whatever their order and whatever stands beside them.
  expect(stored.fuel_cons).toEqual(expect.arrayContaining([norm('tilling_2', 19), norm('planting', 7)]))
  // Merging starts from the colleague's rows and puts mine over them, so her 21 stays and the new
  // implement comes last.
  expect(stored.m_implements).toEqual([
    { implement_id: 'pluh', consumption: 21 },
    { implement_id: 'brány', consumption: 8 },
  ])
  expect(stored.amortization).toMatchObject({ purchase_price: 200_000, first_year_coefficient: 20 })
  // 40 000 is 20 % of 200 000. The schedule is counted anew from my price and her rate together, a
  // pair that neither of the two had entered.
  expect(stored.amortization).toHaveProperty('depreciation.0', { year: 2015, price: 40_000 })
})

test('two norms with one implement both stay when others are changed', async () => {
  const twice = [
    { implement_id: 'pluh', consumption: 5 },
    { implement_id: 'pluh', consumption: 9 },
  ]
  const [harrow, drill] = ['brány', 'secí stroj'].map(implement_id => ({ implement_id, consumption: 8 }))
  const { stored, refusal } = await save(
    { m_implements: [...twice, harrow] },
    { m_implements: [...twice, drill] },
    { ...began, m_implements: twice },
  )
  expect(refusal).toBeUndefined()
  // Rows are told apart by implement and turn, here `pluh 0` and `pluh 1`. By the implement alone
  // the second would replace the first, and the norm of 5 would be lost. Mine comes after hers
  // because it is added to the stored rows.
  expect(stored.m_implements).toEqual([...twice, drill, harrow])
})

test('who has changed the same figure is asked about that one alone', async () => {
  // Both have changed the price, to 200 000 and to 150 000, while each rate was changed by one
  // person only. So the price alone is in dispute.
  const { stored, edited, refusal } = await save(
    { transport_fuel_consumption: 31, amortization: { ...bought, purchase_price: 200_000, next_year_coefficient: 30 } },
    { amortization: { ...bought, purchase_price: 150_000, first_year_coefficient: 20 } },
  )
  const agreed = { first_year_coefficient: 20, next_year_coefficient: 30 }
  expect(refusal).toMatchObject({
    error: 'common.changedMeanwhile',
    details: { what: 'Pořizovací cena', now: { amortization: { ...agreed, purchase_price: 150_000 } } },
  })
  // The refusal is thrown after the rest has been stored: my 31 and both rates are in, with her
  // price.
  expect(stored).toMatchObject({ transport_fuel_consumption: 31, amortization: { ...agreed, purchase_price: 150_000 } })
  // The form gets the same agreed rates but keeps my price, so saving again would change nothing
  // else.
  expect(edited).toMatchObject({ amortization: { ...agreed, purchase_price: 200_000 } })
})
