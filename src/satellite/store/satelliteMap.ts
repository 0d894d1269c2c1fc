import { reactive, watch } from 'vue'
import { currentRoute, setRouteQuery } from '../../platform/browser.ts'
import type { OpenMap } from '../../map/offers.ts'
import { type Box, boxOf } from '../data/box.ts'
import { orderImagery } from './imageryOrder.ts'

export const IMAGERY = 'imagery'
export const ZONES = 'DynacropControlPanel'
type Panel = typeof IMAGERY | typeof ZONES

/** Pixels of the map: what the window of the pictures covers, and the legend; on a phone the window lies below. */
const WINDOW = { left: 380, below: 320 }
const LEGEND = 96
/** Left free on both sides of a field that has the whole map. */
const CLEAR = 70
/** A field that has less room than this can't be made out. */
const ROOM = 300
/** What the map's own buttons need above and below a legend. */
const BUTTONS = { phone: 316, desk: 218 }

/** The map takes the room that a closed panel leaves only when the page has been laid out anew. */
const laidOut = (frame: HTMLElement) =>
  new Promise<void>(resolve => {
    const observer = new ResizeObserver(() => {
      observer.disconnect()
      resolve()
    })
    observer.observe(frame)
  })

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
    legend.className = 'satellite-legend'
    const picture = document.createElement('img')
    Object.assign(picture, { src: `${url}?height=${height}`, alt: '', height })
    legend.append(picture)
    control.addLegend(legend, id, LEFT_CENTER)
  }

  /** Fits the field into the map, or into what the window leaves of it. */
  async function bringIntoSight(fieldId: string, isBesideWindow: boolean): Promise<void> {
    const land = farm.fields.get(fieldId)?.polygon
    if (!land) return
    const frame = screen.fam.mapContainer
    const isSmall = screen.state.isSmallScreen
    const left = isBesideWindow ? LEGEND + (isSmall ? 0 : WINDOW.left) : 2 * CLEAR
    if (frame.clientWidth - left < ROOM && screen.state.activePanel !== 'closed') {
      screen.openPanel('closed')
      await laidOut(frame)
      if (!screen.isOpen() || state.imageryFieldId !== fieldId) return
    }
    const { clientWidth: width, clientHeight: height } = frame
    const below = isBesideWindow && isSmall ? WINDOW.below : 0
    const { north, south, east, west } = boxOf(land)
    const wide = ((east - west) * left) / (width - left) / 2
    const high = ((north - south) * below) / (height - below) / 2
    const around = { north: north + high, south: south - high, east: east + wide, west: west - wide }
    screen.fam.fitBounds(new screen.library.maps.LatLngBounds(around))
    if (isBesideWindow) screen.fam.map.panBy(-left / 2, below / 2)
  }
  /** Fields come to the map one after another. */
  function whenDrawn(fieldId: string, work: () => void): void {
    const isDrawn = () => {
      void [screen.state.fieldCounter, screen.state.drawnFields]
      return control.fieldPolygonsByIds.has(fieldId)
    }
    const stop = watch(
      isDrawn,
      isThere => {
        if (!isThere) return
        queueMicrotask(() => stop())
        work()
      },
      { immediate: true },
    )
    screen.onLeave(stop)
  }

  function open(panel: Panel, fieldId: string): void {
    map.field.close()
    state.answerNitrogen?.()
    if (panel !== current || fieldId !== state.imageryFieldId) clear()
    current = panel
    state.imageryFieldId = fieldId
  }

  let orders = 0
  async function showImagery(fieldId: string): Promise<void> {
    if (screen.state.activeBottomPanel === ZONES) screen.closeBottomPanel()
    open(IMAGERY, fieldId)
    screen.openModal(IMAGERY)
    whenDrawn(fieldId, () => void bringIntoSight(fieldId, true))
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
    whenDrawn(fieldId, () => void bringIntoSight(fieldId, false))
  }

  /** Reactive: known once the field has come to the map. */
  function nameOfField(): string {
    void [screen.state.fieldCounter, screen.state.drawnFields]
    return (state.imageryFieldId && farm.fields.get(state.imageryFieldId)?.name) || ''
  }
  return {
    ...{ state, screen, picturesOf, showLegend, nameOfField, showImagery, showImageryDynacrop },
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
