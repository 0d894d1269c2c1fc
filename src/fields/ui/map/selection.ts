import type { FieldOnMap, OpenMap } from '../../../map/offers.ts'

const SELECTION = 'selectedFields'

/** Fields gathered on the map to be worked on at once. They stay marked until they are let go, here or in their window. */
export function selectField(fieldId: string, { screen, farm, field }: OpenMap): void {
  const { state } = screen
  const others = state.selectedFields.filter(({ _id }) => _id !== fieldId)
  const found = farm.fields.get(fieldId)
  if (others.length < state.selectedFields.length) state.selectedFields = others
  else if (found) state.selectedFields = [...others, found]
  field.close()
  screen.openModal(SELECTION)
}

/** What the window of the chosen fields is given. */
export default function selectedFieldsModalProps({ screen, farm }: OpenMap) {
  const { state } = screen
  function letGo(fields: readonly FieldOnMap[]): void {
    const ids = new Set(fields.map(({ _id }) => _id))
    state.selectedFields = state.selectedFields.filter(({ _id }) => !ids.has(_id))
    for (const id of ids) farm.control.resetColorForFieldPolygon(id)
  }
  return {
    // the window of a field that was clicked takes its place
    showSelectedFieldsModal: !state.showFieldDetailModal,
    selectedFields: state.selectedFields,
    validIn: state.validIn,
    onClose: () => screen.closeModal(SELECTION),
    onRemove: (fieldId: string) => letGo(state.selectedFields.filter(({ _id }) => _id === fieldId)),
    onSuccess() {
      const changed = state.selectedFields
      letGo(changed)
      screen.closeModal(SELECTION)
      for (const { _id } of changed) farm.refresh(_id).catch(console.error)
    },
  }
}
