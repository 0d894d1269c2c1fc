import type { OpenMap } from '../../../map/offers.ts'
import type { Box } from '../../data/box.ts'
import { satellite } from '../../store/satelliteMap.ts'

/** What the window of a field's pictures is given. */
export interface ImageryPanelProps {
  fieldId: string
  fieldName: string
  /** The pictures are being ordered. */
  creatingSubscription: boolean
  /** There while the order waits for an amount of nitrogen, in kilograms for a hectare. */
  answerNitrogen: ((amount?: number) => void) | null
  addImageryToMap: (url: string, placement: Box) => void
  changeImageryInMap: (url: string, placement: Box) => void
  addLegend: (url: string | undefined, type: number) => void
  removeImageryFromMap: (keepFill?: boolean) => void
  onShowZones: () => void
}

const ZONING = 4

export default function imagerySidePanelProps(map: OpenMap): ImageryPanelProps {
  const { state, ...pictures } = satellite(map)
  return {
    fieldId: state.imageryFieldId ?? '',
    fieldName: pictures.nameOfField(),
    creatingSubscription: state.creatingImagerySubscription,
    answerNitrogen: state.answerNitrogen,
    addImageryToMap: pictures.addImageryToMap,
    changeImageryInMap: pictures.changeImageryInMap,
    addLegend: (url: string | undefined, type: number) =>
      pictures.showLegend('vultusLegend', url, type === ZONING ? 200 : 420),
    removeImageryFromMap(keepFill = false) {
      pictures.removeImageryFromMap(keepFill)
      if (!keepFill) pictures.showLegend('vultusLegend', undefined, 0)
    },
    onShowZones: () => void (state.imageryFieldId && pictures.showImageryDynacrop(state.imageryFieldId)),
  }
}
