import { dayOf } from '../../../core/data/dates.ts'
import { asList, type OneOrMany } from '../../../core/data/registry.ts'
import { getsSamples, registerDate, registerFile, renewRegister, service } from '../../../platform/server.ts'
import type { Decision, Product } from '../../data/codeLists/protections.ts'
import { having } from '../ministry/answers.ts'
import { askMinistry } from '../ministry/client.ts'
import type { Question } from '../ministry/envelope.ts'

const fileOf = (register: string) => `${register}.json`
export const registerPath = (register: string): string => registerFile(fileOf(register))

/** Whole registers are long. */
const patience = 5 * 60_000
const ask = (name: string, question: Question = {}) =>
  askMinistry(name, { GETDATA: '1', ...question }, undefined, patience)

interface Effect {
  PLATNOST_OD?: string
  PLATNOST_DO?: string | null
}

/** How the nitrogen is judged now: the register keeps earlier judgements, and may announce later ones. */
function effectNow(effects: readonly Effect[]): Effect | undefined {
  const today = dayOf(new Date())
  const inForce = effects.filter(
    ({ PLATNOST_OD, PLATNOST_DO }) => dayOf(PLATNOST_OD) <= today && (!PLATNOST_DO || dayOf(PLATNOST_DO) >= today),
  )
  return inForce.at(-1) ?? effects.at(-1)
}

async function fertilizers(): Promise<object[]> {
  const rows = having<{ NS?: OneOrMany<Effect> }>(await ask('RHN_GHN01D'), 'NAZ')
  return rows.map(({ NS, ...row }) => {
    const effect = effectNow(asList(NS))
    return { ...row, ...(effect && { NS: [effect] }) }
  })
}

const isYes = (value: unknown) => ['1', 'true', 'A'].includes(String(value))
const decisionOf = (decision: Decision): Decision => ({ ...decision, EKO: isYes(decision.EKO) })

/** The longest register comes in parts, each of which says where the next one begins. */
async function protections(after?: string): Promise<object[]> {
  const answer = await ask('EPH_GCP01E', after ? { IDLAST: after } : {})
  const products = having<Product & { ID: string }>(answer, 'OJP').map(({ ID, ROZHODNUTI, ...product }) => {
    return { _id: ID, ...product, ROZHODNUTI: asList(ROZHODNUTI).map(decisionOf) }
  })
  const [end] = having<{ IDLAST: string }>(answer, 'IDLAST')
  return end && end.IDLAST !== after ? [...products, ...(await protections(end.IDLAST))] : products
}

const registers: Record<string, () => Promise<object[]>> = {
  crops: async () => having(await ask('LPI_GPL01D'), 'NAZEV'),
  fertilizers,
  protections: () => protections(),
}

/** Puts the ministry's registers that are missing or a week old into the data folder. */
export async function fetchRegisters(): Promise<void> {
  if (getsSamples()) return
  for (const [register, fetchAll] of Object.entries(registers))
    await renewRegister(fileOf(register), 7, async () => {
      const rows = await fetchAll()
      if (!rows.length) throw new Error('it came empty')
      return JSON.stringify(rows)
    })
}

service('registers', {
  title: 'eagri.services.registers',
  real: () => Object.keys(registers).every(register => registerDate(fileOf(register))) || undefined,
  lacks: 'eagri.services.registersOff',
})
