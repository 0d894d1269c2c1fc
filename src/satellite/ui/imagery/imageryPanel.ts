/*
 * Turns the satellite state of a map into the props of the imagery window. Plain values are read
 * when the function runs, so it has to run again to pass on a change. The callbacks lead back to
 * the same shared state, and the map functions act only while imagery is the current panel.
 */
import type { OpenMap } from '../../../map/offers.ts'
import type { Box } from '../../data/box.ts'
import { IMAGERY, satellite } from '../../store/satelliteMap.ts'

/** What the window of a field's pictures is given. */
export interface ImageryPanelProps {
  fieldId: string
  fieldName: string
  /** The pictures are being ordered. */
  creatingSubscription: boolean
  /** Why the order has failed. */
  orderFailure: Error | null
  /** There while the order waits for an amount of nitrogen, in kilograms for a hectare. */
  answerNitrogen: ((amount?: number) => void) | null
  addImageryToMap: (url: string, placement: Box) => void
  changeImageryInMap: (url: string, placement: Box) => void
  addLegend: (url: string | undefined, type: number) => void
  removeImageryFromMap: (keepFill?: boolean) => void
  onRetry: () => void
  onShowZones: () => void
}

const ZONING = 4

export default function imagerySidePanelProps(map: OpenMap): ImageryPanelProps {
  const { state, picturesOf, showLegend, nameOfField, showImagery, showImageryDynacrop } = satellite(map)
  const pictures = picturesOf(IMAGERY)
  return {
    fieldId: state.imageryFieldId ?? '',
    fieldName: nameOfField(),
    creatingSubscription: state.creatingImagerySubscription,
    orderFailure: state.orderFailure,
    answerNitrogen: state.answerNitrogen,
    addImageryToMap: pictures.addImageryToMap,
    changeImageryInMap: pictures.changeImageryInMap,
    // The height is a wish: on a desk with a map 600 pixels high, 420 shrinks to 600 - 218 = 382,
    // while 200 stays.
    addLegend: (url: string | undefined, type: number) => showLegend('vultusLegend', url, type === ZONING ? 200 : 420),
    removeImageryFromMap(keepFill = false) {
      pictures.removeImageryFromMap(keepFill)
      // Without a url the old legend is only removed, so the 0 is never used as a height.
      if (!keepFill) showLegend('vultusLegend', undefined, 0)
    },
    // The field is read at the click, not when the props were made.
    onRetry: () => void (state.imageryFieldId && showImagery(state.imageryFieldId)),
    onShowZones: () => void (state.imageryFieldId && showImageryDynacrop(state.imageryFieldId)),
  }
}
