import { computed, nextTick, ref } from 'vue'
import { partsOf } from '../../core/data/geometry/index.ts'
import { notDrawnApart } from '../../fields/data/drawnApart.ts'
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

const hasEnded = (field: FieldOnMap | null) => !!field?.valid_to && field.valid_to < new Date()

/** Pixels around the place of a click. */
const FINGER = 60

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
    farm.control.useStrokeColor(fieldId)
    state.showFieldDetailModal = field
    makeRoom(field)
    try {
      const last_activity = await getLastActivityOfField.call(fieldId)
      if (mine === clicks && state.showFieldDetailModal?._id === fieldId)
        state.showFieldDetailModal = { ...(farm.fields.get(fieldId) ?? field), last_activity }
    } catch {
      feedback('packages.ui-map.pages.Map_page.feedbacks.failedToLoadLastActivity', 4000)
    }
  }

  /** The window opens at the other side than the place that was clicked, and the map gives way where it covers the field. */
  function makeRoom(field: FieldOnMap): void {
    const place = farm.control.getClickedLatLng()
    const view = fam.map.getBounds()?.toJSON()
    if (!place || !view) return
    side.value = place.lng < (view.west + view.east) / 2 ? 'right' : 'left'
    void nextTick(() => {
      const card = document.querySelector('.v-orv-field-detail__dialog')?.getBoundingClientRect()
      if (!card) return
      const map = fam.mapContainer.getBoundingClientRect()
      const x = (lng: number) => map.left + ((lng - view.west) / (view.east - view.west)) * map.width
      const y = (lat: number) => map.top + ((view.north - lat) / (view.north - view.south)) * map.height
      const corners = partsOf(field.polygon).flatMap(({ coordinates }) => coordinates[0] ?? [])
      const [xs, ys] = [corners.map(([lng = 0]) => x(lng)), corners.map(([, lat = 0]) => y(lat))]
      const land = { left: Math.min(...xs), right: Math.max(...xs), top: Math.min(...ys), bottom: Math.max(...ys) }
      const [left, top] = [x(place.lng), y(place.lat)]
      const finger = { left: left - FINGER, right: left + FINGER, top: top - FINGER, bottom: top + FINGER }
      // a field that is larger than what is left of the map shows at least where it was clicked
      const way = screen.library.wayOut(map, card, land) ?? screen.library.wayOut(map, card, finger)
      if (way?.x || way?.y) fam.map.panBy(-way.x, -way.y)
    })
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

  /** Fields that began in the list of a block lie on land of others until somebody draws a border, and one hides the others. */
  const alike = computed(() => {
    const field = state.showFieldDetailModal
    return field ? notDrawnApart(field, farm.fields.values()) : []
  })

  /** What the window is given beside its field. */
  const props = computed(() => {
    const place = farm.control.getClickedLatLng()
    return {
      side: side.value,
      alike: alike.value,
      onOpenField: open,
      navigationUrl: place ? directionsTo(place) : undefined,
      onClose: close,
      // the map may show a day of the past, and what has ended stays as it was
      ...(!hasEnded(state.showFieldDetailModal) && { onPolygonEdit: after(editing.start) }),
      onArchiveField: archive,
      onLandAreaSave: () => void farm.reload(),
      ...selecting(),
      ...(mayEditCrops() && { onNewCrop: after(crops.newCrop), onCropEdit: after(crops.editCrop) }),
    }
  })
  return { open, close, props }
}
