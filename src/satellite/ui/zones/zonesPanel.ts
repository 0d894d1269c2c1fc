/*
 * Gathers what the zones panel needs from the satellite state of one map: the field and flags are
 * read once, when the props are built, while imagery and legend calls go on to that map's own
 * functions.
 */
import type { OpenMap } from '../../../map/offers.ts'
import type { Box } from '../../data/box.ts'
import { satellite, ZONES } from '../../store/satelliteMap.ts'

/** What the panel of zones is given. */
export interface ZonesPanelProps {
  showDynacropControlPanel: boolean
  fieldId: string
  fieldName: string
  isMobile: boolean
  changeImageryInMap: (url: string, placement: Box) => void
  removeImageryFromMap: (keepFill?: boolean) => void
  addLegend: (url: string) => void
  removeLegend: () => void
  onClose: () => void
}

export default function dynacropControlPanelProps(map: OpenMap): ZonesPanelProps {
  const { state, screen, nameOfField, picturesOf, ...shown } = satellite(map)
  const pictures = picturesOf(ZONES)
  // The width of the screen is asked at each call, so 300 or 420 follows the current layout even
  // when the props are older.
  const showLegend = (url?: string) => shown.showLegend('dynacropLegend', url, screen.state.isMobile ? 300 : 420)
  return {
    showDynacropControlPanel: screen.state.activeBottomPanel === ZONES,
    fieldId: state.imageryFieldId ?? '',
    fieldName: nameOfField(),
    isMobile: screen.state.isMobile,
    changeImageryInMap: pictures.changeImageryInMap,
    removeImageryFromMap: pictures.removeImageryFromMap,
    addLegend: showLegend,
    // Called without a url, the helper passes undefined on.
    removeLegend: () => showLegend(),
    onClose: () => screen.closeBottomPanel(),
  }
}
