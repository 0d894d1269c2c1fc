import { computed, ref } from 'vue'
import { FieldsApi } from '../../fields/data/fields.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import { getLastActivityOfField } from '../../activities/data/lastOnField.ts'
import { directionsTo } from '../data/directions.ts'
import type { CropDialog } from './cropDialog.ts'
import type { FarmFields } from './farmFields.ts'
import type { OutlineEditing } from './outlineEditing.ts'
import { fieldActions } from './mapParts.ts'
import type { FieldOnMap, MapScreen } from './screen.ts'

/** Pixels of the window with its margins. */
const WINDOW = 420

/** The window of the field that was clicked, and what its buttons do. */
export function fieldWindow(screen: MapScreen, farm: FarmFields, editing: OutlineEditing, crops: CropDialog) {
  const { state, fam } = screen
  const side = ref<'left' | 'right'>('left')
  let clicks = 0

  async function open(fieldId: string): Promise<void> {
    const field = farm.fields.get(fieldId)
    if (!field) return
    const mine = ++clicks
    close()
    farm.point(undefined)
    makeRoom()
    farm.control.useStrokeColor(fieldId)
    state.showFieldDetailModal = field
    try {
      const last_activity = await getLastActivityOfField.call(fieldId)
      if (mine === clicks && state.showFieldDetailModal?._id === fieldId)
        state.showFieldDetailModal = { ...field, last_activity }
    } catch {
      feedback('packages.ui-map.pages.Map_page.feedbacks.failedToLoadLastActivity', 4000)
    }
  }

  /** The window opens beside the place that was clicked; on a phone, where it lies below, the map gives way. */
  function makeRoom(): void {
    const place = farm.control.getClickedLatLng()
    const view = fam.map.getBounds()?.toJSON()
    if (!place || !view) return
    side.value = place.lng < (view.west + view.east) / 2 ? 'right' : 'left'
    if (!state.isSmallScreen) return makeRoomBeside((place.lng - view.west) / (view.east - view.west))
    const down = (view.north - place.lat) / (view.north - view.south)
    if (down > 0.4) fam.map.panBy(0, (down - 0.25) * fam.mapContainer.clientHeight)
  }

  /** Beside an open panel the window takes most of the map: the place then moves to what is left. */
  function makeRoomBeside(share: number): void {
    const width = fam.mapContainer.clientWidth
    const [x, free] = [share * width, width - WINDOW]
    if (free < 80) return
    if (side.value === 'right' && x > free) fam.map.panBy(x - free / 2, 0)
    if (side.value === 'left' && x < WINDOW) fam.map.panBy(x - width + free / 2, 0)
  }

  function close(): void {
    const shown = state.showFieldDetailModal
    if (shown) farm.control.resetColorForFieldPolygon(shown._id)
    for (const { _id } of state.selectedFields) farm.control.renderBlackBorder(_id)
    state.showFieldDetailModal = null
  }

  async function archive(_id: string): Promise<void> {
    await FieldsApi.archiveField.call({ _id })
    farm.forget(_id)
    if (state.showFieldDetailModal?._id === _id) state.showFieldDetailModal = null
  }

  const after = (work: (fieldId: string) => unknown) => (fieldId: string) => {
    close()
    void work(fieldId)
  }
  /** Gathering fields has a button of its own, which also lets them go. */
  const selecting = () => {
    const actions = fieldActions()
    const select = actions.find(({ name }) => name === 'select')
    if (!select) return { actions }
    return {
      actions: actions.filter(action => action !== select),
      onSelectField: ({ _id }: FieldOnMap) => void select.run(_id, { screen, farm, field: { close } } as never),
    }
  }
  const mayEditCrops = () => !!crops.name.value && ['fields.edit', 'crops.edit'].some(userIsInRoleOrIsCompanyAdmin)

  /** What the window is given beside its field. */
  const props = computed(() => {
    const place = farm.control.getClickedLatLng()
    return {
      side: side.value,
      navigationUrl: place ? directionsTo(place) : undefined,
      onClose: close,
      onPolygonEdit: after(editing.start),
      onArchiveField: archive,
      onLandAreaSave: () => void farm.reload(),
      ...selecting(),
      ...(mayEditCrops() && { onNewCrop: after(crops.newCrop), onCropEdit: after(crops.editCrop) }),
    }
  })
  return { open, close, props }
}
