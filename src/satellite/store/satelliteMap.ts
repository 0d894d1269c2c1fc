import { nextTick, reactive, watch } from 'vue'
import { currentRoute, setRouteQuery } from '../../platform/browser.ts'
import type { OpenMap } from '../../map/offers.ts'
import type { Box } from '../data/box.ts'
import { orderImagery } from './imageryOrder.ts'

export const IMAGERY = 'imagery'
export const ZONES = 'DynacropControlPanel'
type Panel = typeof IMAGERY | typeof ZONES

/** Pixels of the map's width with which a field can be made out beside the panel and its legend. */
const ROOM = { [IMAGERY]: 780, [ZONES]: 440 }
/** What the map's own buttons need above and below a legend. */
const BUTTONS = { phone: 316, desk: 218 }

/** Pictures of one field over the map, and the two panels that choose them. */
function satelliteOn(map: OpenMap) {
  const { screen, farm } = map
  const { control } = farm
  const { LEFT_CENTER } = screen.library.maps.ControlPosition
  const state = reactive({
    imageryFieldId: null as string | null,
    creatingImagerySubscription: false,
    /** Why the order has failed. */
    orderFailure: null as Error | null,
    /** Answers the order that wants to know an amount of nitrogen. */
    answerNitrogen: null as ((amount?: number) => void) | null,
  })

  function clear(keepFill = false): void {
    if (!keepFill) control.resetFillOpacityOfAllFieldPolygons()
    control.removeAllImageLayers()
  }
  /** The panel that was opened last. The other one may take a while to go, and must not touch the map any more. */
  let current: Panel | undefined
  function picturesOf(panel: Panel) {
    function changeImageryInMap(url: string, box: Box): void {
      if (panel !== current || !state.imageryFieldId || !screen.isOpen()) return
      control.closeInfoWindow()
      control.showOnlyFieldPolygonBoundaries(state.imageryFieldId)
      control.removeAllImageLayers()
      control.addImageLayer(state.imageryFieldId, url, box)
    }
    return {
      changeImageryInMap,
      addImageryToMap(url: string, box: Box): void {
        if (panel === current) control.resetFillOpacityOfAllFieldPolygons()
        changeImageryInMap(url, box)
      },
      removeImageryFromMap(keepFill = false): void {
        if (panel === current) clear(keepFill)
      },
    }
  }

  /** As high as wanted, if the map has room. */
  function showLegend(id: string, url: string | undefined, wanted: number): void {
    control.removeLegend(id, LEFT_CENTER)
    if (!url || !screen.isOpen()) return
    const room = screen.fam.mapContainer.clientHeight - (screen.state.isSmallScreen ? BUTTONS.phone : BUTTONS.desk)
    const height = Math.max(
      120,
      Math.min(wanted, room - (screen.state.isSmallScreen && id === 'vultusLegend' ? 170 : 0)),
    )
    const legend = document.createElement('div')
    legend.className = 'satellite-legend covers-map'
    const picture = document.createElement('img')
    // its width is known only then
    const onload = () => screen.fam.resize()
    Object.assign(picture, { src: `${url}?height=${height}`, alt: '', height, onload })
    legend.append(picture)
    control.addLegend(legend, id, LEFT_CENTER)
  }

  function open(panel: Panel, fieldId: string): void {
    map.field.close()
    state.answerNitrogen?.()
    if (panel !== current || fieldId !== state.imageryFieldId) clear()
    current = panel
    state.imageryFieldId = fieldId
    if (screen.fam.mapContainer.clientWidth < ROOM[panel]) screen.openPanel('closed')
    // beside the window that opens now
    void nextTick(() => screen.isOpen() && farm.focus(fieldId))
  }

  let orders = 0
  async function showImagery(fieldId: string): Promise<void> {
    if (screen.state.activeBottomPanel === ZONES) screen.closeBottomPanel()
    open(IMAGERY, fieldId)
    screen.openModal(IMAGERY)
    const mine = ++orders
    state.creatingImagerySubscription = true
    state.orderFailure = null
    const ordering = orderImagery(
      fieldId,
      () =>
        new Promise(resolve => {
          // another field is looked at by now, and nobody would know what is asked for
          if (mine !== orders || !screen.isModalOpened(IMAGERY)) return resolve(undefined)
          state.answerNitrogen = amount => {
            state.answerNitrogen = null
            resolve(amount)
          }
        }),
    )
    const failure = await ordering.then(
      () => null,
      (fault: unknown) => fault,
    )
    if (mine === orders) Object.assign(state, { creatingImagerySubscription: false, orderFailure: failure })
  }

  function showImageryDynacrop(fieldId: string): void {
    screen.closeModal(IMAGERY)
    open(ZONES, fieldId)
    screen.openBottomPanel(ZONES)
  }

  /** Reactive: known once the field has come to the map. */
  function nameOfField(): string {
    void [screen.state.fieldCounter, screen.state.drawnFields]
    return (state.imageryFieldId && farm.fields.get(state.imageryFieldId)?.name) || ''
  }
  return {
    state,
    screen,
    picturesOf,
    showLegend,
    nameOfField,
    showImagery,
    showImageryDynacrop,
  }
}

const opened = new WeakMap<OpenMap, ReturnType<typeof satelliteOn>>()
export function satellite(map: OpenMap): ReturnType<typeof satelliteOn> {
  const known = opened.get(map) ?? satelliteOn(map)
  opened.set(map, known)
  return known
}

/** The page of a field leads here with what is to be opened. Once that is closed, a reload doesn't open it again. */
export default function openFromAddress(map: OpenMap): void {
  const { snimky, zony } = currentRoute().query
  const { state, showImagery, showImageryDynacrop } = satellite(map)
  const { screen } = map
  const forgetWhenClosed = (name: string, fieldId: string, isOpen: () => boolean) => {
    const stop = watch(
      () => isOpen() && state.imageryFieldId === fieldId,
      isShown => {
        if (isShown) return
        stop()
        void setRouteQuery(name, undefined)
      },
    )
    screen.onLeave(stop)
  }
  if (typeof snimky === 'string') {
    void showImagery(snimky)
    forgetWhenClosed('snimky', snimky, () => screen.isModalOpened(IMAGERY))
  } else if (typeof zony === 'string') {
    showImageryDynacrop(zony)
    forgetWhenClosed('zony', zony, () => screen.state.activeBottomPanel === ZONES)
  }
}
