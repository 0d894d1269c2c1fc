// Runs in a process of its own: the longest register has 70 MB, and takes many seconds to read.
import { dayOf } from '../../../core/data/dates.ts'
import { asList, type OneOrMany } from '../../../core/data/registry.ts'
import type { Decision, Product } from '../../data/codeLists/protections.ts'
import { type Element, having, readAnswer } from '../ministry/answers.ts'

interface RegisterAnswer {
  register: 'crops' | 'fertilizers' | 'protections'
  xml: Uint8Array
}
interface RegisterPart {
  /** As JSON without its brackets, since many small objects would hold up whoever gets them. */
  rows: Uint8Array
  /** Where the next part begins. */
  last?: string | undefined
}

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

const isYes = (value: unknown) => ['1', 'true', 'A'].includes(String(value))
const decisionOf = (decision: Decision): Decision => ({ ...decision, EKO: isYes(decision.EKO) })

const rowsOf: Record<RegisterAnswer['register'], (answer: Element) => object[]> = {
  crops: answer => having(answer, 'NAZEV'),
  fertilizers: answer =>
    having<{ NS?: OneOrMany<Effect> }>(answer, 'NAZ').map(({ NS, ...row }) => {
      const effect = effectNow(asList(NS))
      return { ...row, ...(effect && { NS: [effect] }) }
    }),
  protections: answer =>
    having<Product & { ID: string }>(answer, 'OJP').map(({ ID, ROZHODNUTI, ...product }) => {
      return { _id: ID, ...product, ROZHODNUTI: asList(ROZHODNUTI).map(decisionOf) }
    }),
}

export function readPart({ register, xml }: RegisterAnswer): RegisterPart {
  const answer = readAnswer(new TextDecoder().decode(xml))
  return {
    rows: new TextEncoder().encode(JSON.stringify(rowsOf[register](answer)).slice(1, -1)),
    last: having<{ IDLAST: string }>(answer, 'IDLAST')[0]?.IDLAST,
  }
}
