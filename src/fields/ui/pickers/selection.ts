import { computed, shallowRef, watch } from 'vue'
import { same } from '../../../platform/data.ts'

/** A field that was chosen, and how many hectares of it. */
export interface ChosenField {
  land_area_id: string
  covered_area: number
}
export interface ChosenGroup {
  land_areas_group_id: string
  covered_area: number
}
/** Without a crop the hectares are unknown too. */
export interface ChosenFieldCrop {
  land_area_id: string
  field_crop_id: string | undefined
  covered_area: number | undefined
}
export interface ChosenGroupCrop {
  land_areas_group_id: string
  field_crop_id: string | undefined
  covered_area: number | undefined
}

/**
 * What is chosen of a list, one entry for each record, the latest change last. `given` is what the holder says; it counts
 * when it really changes, so that a page which is only drawn anew takes nothing away.
 */
export function useSelection<K extends string, E extends Record<K, string>>(
  key: K,
  given: () => readonly E[] | undefined,
  report: (selection: E[]) => void,
) {
  const chosen = shallowRef<readonly E[]>(given() ?? [])
  watch(given, (now = [], before = []) => {
    if (!same(now, before) && !same(now, chosen.value)) chosen.value = [...now]
  })
  const byId = computed(() => new Map(chosen.value.map(entry => [entry[key] as string, entry])))

  function set(next: readonly E[]): void {
    chosen.value = next
    report([...next])
  }
  const without = (ids: readonly string[]) => {
    const gone = new Set(ids)
    return chosen.value.filter(entry => !gone.has(entry[key]))
  }
  const remove = (...ids: string[]) => ids.some(id => byId.value.has(id)) && set(without(ids))

  return {
    of: (id: string): E | undefined => byId.value.get(id),
    all: () => chosen.value,
    put: (entry: E) => set([...without([entry[key]]), entry]),
    remove,
    toggle: (entry: E) => (byId.value.has(entry[key]) ? remove(entry[key]) : set([...chosen.value, entry])),
    /** Those that are chosen already keep their hectares. */
    add(entries: readonly E[]): void {
      const added = entries.filter(entry => !byId.value.has(entry[key]))
      if (added.length) set([...chosen.value, ...added])
    },
  }
}
