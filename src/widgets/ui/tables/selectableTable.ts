import { computed, ref, type Ref } from 'vue'

interface Row {
  _id: string
}
interface Host<R extends Row> {
  /** The rows of the shown page. */
  items: () => readonly R[]
  /** Loads the shown page anew. */
  loadItems: () => unknown
  /** Gives every row of the list. */
  loadAllItems: () => readonly R[] | Promise<readonly R[]>
  pagination: { sortBy: string[]; sortDesc: boolean[] }
}

/** Rows chosen across the pages of a list, and the order of the list. */
export function selectableTable<R extends Row>({ items, loadItems, loadAllItems, pagination }: Host<R>) {
  const selected = ref([]) as Ref<R[]>
  const without = ({ _id }: R) => selected.value.filter(row => row._id !== _id)
  return {
    selected,
    selectedCount: computed(() => selected.value.length),
    toggleAll(allSelected: boolean) {
      const held = new Set(selected.value.map(row => row._id))
      selected.value = allSelected ? [] : [...selected.value, ...items().filter(row => !held.has(row._id))]
    },
    selectRow(row: R, isSelected: boolean) {
      selected.value = isSelected ? without(row) : [...selected.value, row]
    },
    async selectAllItems() {
      selected.value = [...(await loadAllItems())]
    },
    removeAllSelected() {
      selected.value = []
    },
    changeSort(column: string) {
      const isSame = pagination.sortBy[0] === column
      pagination.sortDesc = [isSame && !pagination.sortDesc[0]]
      pagination.sortBy = [column]
      return loadItems()
    },
  }
}
