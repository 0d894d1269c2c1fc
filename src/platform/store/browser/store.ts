import { createStore, type Store } from 'vuex'
import { areas } from '../../areas/browser/area.ts'

/** What several components share. Modules come with the first page that names them. */
export const store: Store<unknown> = createStore({})

const loading = new Map<string, Promise<void>>()

async function load(name: string): Promise<void> {
  const module = areas.map(area => area.stores?.[name]).find(found => found !== undefined)
  // a page may name modules of areas that are not built yet
  if (module) store.registerModule(name, { namespaced: true, ...(await module()).default })
}

export async function loadStores(names: readonly string[]): Promise<void> {
  await Promise.all(
    names.map(name => {
      let loaded = loading.get(name)
      if (!loaded) {
        loading.set(name, (loaded = load(name)))
        // without a connection, the next page asks for it again
        loaded.catch(() => loading.delete(name))
      }
      return loaded
    }),
  )
}

/** Those that every page of a signed-in user may use. */
export const loadFirstStores = (): Promise<void> => loadStores(areas.flatMap(area => area.storesAtStart ?? []))
