import type { StoreModules } from 'vue'
import type { ActionContext } from 'vuex'
import { stillRevocable } from '../../link/browser/revocable.ts'
import { loadStores, store } from './store.ts'

// Calls of the store's modules by their full names. Each area declares its modules in its index.ts, so the compiler knows
// what a name stands for, what it is given and what it answers.

type Module = keyof StoreModules
type Table = 'actions' | 'mutations' | 'getters'
type Members<Name extends Module, Kind extends Table> =
  StoreModules[Name] extends Readonly<Partial<Record<Kind, infer Found>>> ? Found : never

/** "paymentsStore/pay" */
type Path<Kind extends Table> = { [Name in Module]: `${Name}/${keyof Members<Name, Kind> & string}` }[Module]
type Member<Kind extends Table, Called extends string> = Called extends `${infer Name extends Module}/${infer Key}`
  ? Members<Name, Kind>[Key & keyof Members<Name, Kind>]
  : never

type Given<Called> = Called extends (context: never, ...given: infer Rest) => unknown ? Rest : never
type Answer<Called> = Called extends (...given: never) => infer Found ? Found : never

/**
 * What an action is given first. Its `commit` knows the module's own mutations; other actions are run by `act`.
 *
 *     const mutations = { setItems: put('items') } satisfies MutationTree<LeasesState>
 *     type Context = ModuleContext<LeasesState, typeof mutations>
 */
export interface ModuleContext<State, Mutations> extends Pick<ActionContext<State, unknown>, 'state'> {
  commit<Name extends keyof Mutations & string>(name: Name, ...given: Given<Mutations[Name]>): void
}

/**
 * Runs an action: `act('paymentsStore/pay', payment)`. A window that opens over pages of other areas may be the first to
 * need its module; what it begins can then be taken back all the same.
 */
export function act<Called extends Path<'actions'>>(
  name: Called,
  ...given: Given<Member<'actions', Called>>
): Promise<Awaited<Answer<Member<'actions', Called>>>> {
  const run = () => store.dispatch(name, (given as unknown[])[0]) as Promise<Awaited<Answer<Member<'actions', Called>>>>
  const module = String(name).split('/')[0]!
  if (store.hasModule(module)) return run()
  const begin = stillRevocable()
  return loadStores([module]).then(() => begin(run))
}

/** Changes the state of a module: `commit('activitiesStore/setSelected', ids)`. */
export function commit<Called extends Path<'mutations'>>(
  name: Called,
  ...given: Given<Member<'mutations', Called>>
): void {
  store.commit(name, (given as unknown[])[0])
}

/** What a module derives from its state: `getterOf('filterSetsStore/setsOf')`. */
export function getterOf<Called extends Path<'getters'>>(name: Called): Answer<Member<'getters', Called>> {
  return (store.getters as Record<string, Answer<Member<'getters', Called>>>)[name]!
}

type State<Name extends Module> = StoreModules[Name] extends { state: infer Found }
  ? Found extends () => infer Made
    ? Made
    : Found
  : never

/** The state of a module, which others read and never write. */
export function stateOf<Name extends Module>(name: Name): State<Name> {
  return (store.state as Record<string, State<Name>>)[name]!
}
