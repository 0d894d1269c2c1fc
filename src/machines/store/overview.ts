import type { ActionContext } from 'vuex'
import { latest } from '../../platform/browser.ts'
import type { Failure } from '../../platform/data.ts'
import { type Period, withPreset } from '../../widgets/data/period.ts'

/** What the lists of machines and of implements ask and change alike. */
interface Overview {
  filters: Period
  defaultFilters: Period
  /** Why the last change was refused: its action has then resolved with false. */
  refusal: Failure | undefined
}
type Context<State extends Overview> = ActionContext<State, unknown>

export const set = ({ commit }: Pick<ActionContext<unknown, unknown>, 'commit'>, path: string, value: unknown) =>
  commit('updateField', { path, value })

/** The flag is up until the newest question is answered; an answer that comes too late ends nothing. */
export function askedUnder<Flag extends string>(flags: readonly Flag[]) {
  const asking = new Map(flags.map(flag => [flag, latest()]))
  return async function ask<T, State extends Overview>(
    context: Context<State>,
    flag: Flag,
    work: Promise<T>,
    take: (answer: T) => void,
  ): Promise<Failure | undefined> {
    const question = asking.get(flag)!
    set(context, flag, true)
    await question(work, take)
    const { ready, failure } = question.state
    if (failure) console.error(failure)
    if (ready || failure) set(context, flag, false)
    return failure
  }
}

/** "Yesterday" is another day in a page that has been open since then. */
export function renewDates<State extends Overview>(context: Context<State>): void {
  for (const path of ['filters', 'defaultFilters'] as const) {
    const held = context.state[path]
    const renewed = withPreset(held, held.presetDate)
    if (renewed.dateFrom && +renewed.dateFrom !== +(held.dateFrom ?? 0)) set(context, path, renewed)
  }
}

/** True when the server has done it. */
export async function changed<State extends Overview>(context: Context<State>, work: Promise<unknown>) {
  set(context, 'refusal', undefined)
  try {
    await work
    return true
  } catch (failure) {
    console.error(failure)
    set(context, 'refusal', failure)
    return false
  }
}
