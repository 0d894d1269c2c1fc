import { reactive } from 'vue'
import { currentUser } from '../../accounts/data/users.ts'
import type { FieldWithCrop } from '../../fields/data/fieldQuestions.ts'
import type { LandUse } from '../../fields/data/landUses.ts'
import { Observable } from '../../core/data/observable.ts'
import { phone } from '../../platform/browser.ts'
import { isMobile } from '../../shell/offers.ts'
import type * as Library from '../library/index.ts'
import { getMapSettings } from './deviceSettings.ts'
import { windows } from './mapParts.ts'

export type MapLibrary = typeof Library

/** A window that panels are laid over rather than beside. */
const isNarrow = () => window.innerWidth < 600

/** Pixels from the window's edge, for what floats beside what is being drawn. */
export const leftOfMap = (): number => document.querySelector('.map-page .stage')?.getBoundingClientRect().left ?? 0

const atStart = () => ({
  /** The tool whose side panel is open, or "closed". */
  activePanel: 'closed',
  /** What lies below the map, or "closed". */
  activeBottomPanel: 'closed',
  /** Floating dialogs in the order in which they were opened. */
  activeModals: [] as string[],
  lastClickedModal: '',
  isMobile: (!!isMobile.any() || phone.isApp) && isNarrow(),
  isSmallScreen: isNarrow(),
  fullscreen: false,

  /** The day that the fields panel asks for, and the day of those that are drawn. */
  validIn: new Date(),
  fieldsValidIn: new Date(),
  fieldsLoaded: false,
  fieldsFetchFinished: false,
  /** Not all fields have come; what is drawn is not the whole farm. */
  fieldsMissing: false,
  /** How far a running load has come, in percent; 0 when none runs. */
  fieldCounter: 0,
  /** Hectares of all fields that are drawn. */
  drawnHectares: 0,
  drawnFields: 0,

  creationField: false,
  /** What the new field is to be called. */
  creationFieldName: '',
  /** From when the farm works it. */
  creationFieldSince: new Date() as Date | null,
  /** What the new field is used for. */
  creationFieldUse: 'R' as LandUse,
  /** Hectares of what is drawn so far. */
  creationFieldArea: 0,
  /** A shape is drawn, and no other one is begun. */
  isCreationFieldClosed: false,
  /** Changes of its corners that can be taken back. */
  creationFieldSteps: 0,
  /** The field that has had no outline until now, and gets the one that is drawn. */
  outlinedField: null as FieldOnMap | null,
  editedFieldId: null as string | null,
  editedFieldName: null as string | null,
  editedFieldArea: 0,
  /** Changes of the outline that can be taken back. */
  editedFieldSteps: 0,
  /** The last one of them has taken a corner away. */
  isCornerRemoved: false,
  /** A cut by a line, or of a strip, waits for its confirmation. */
  confirmFieldEditAction: false,
  confirmFieldEditShapeAction: false,

  showFieldDetailModal: null as FieldOnMap | null,
  selectedFields: [] as FieldOnMap[],

  /** A field is being worked out from where machines have driven. */
  editDrawing: false,
  /** Something else than a field is being drawn, or changed. */
  objectDrawing: false,

  observeYourPosition: false,
  focusedTrackerId: null as string | null,
})

export type FieldOnMap = FieldWithCrop & { last_activity?: unknown }

/** The one that has the map; a page that opens before the former one has gone takes it over. */
let leaveOpen = () => {}

/** What parts of the map screen share while it is open. Each part takes off the map what it has put there. */
export function openScreen(library: MapLibrary) {
  leaveOpen()
  const fam = library.FAM.instance()
  const state = reactive(atStart())
  const leaving: (() => void)[] = []
  const observableStatePanel = new Observable()
  /** Charts below the map measure themselves anew once a panel has moved them. */
  const tellOfMove = () => setTimeout(() => observableStatePanel.notify({}), 500)

  const screen = {
    library,
    fam,
    state,
    observableStatePanel,
    getMapSettings,
    /** Until the page is left; what was asked for before and arrives later must not touch the map any more. */
    isOpen: (): boolean => leaveOpen === screen.leave,
    /** Whatever is drawn, one thing at a time. */
    isDrawing: (): boolean => state.creationField || state.editDrawing || state.objectDrawing || !!state.editedFieldId,
    /** Runs when the page is left, the latest first. */
    onLeave: (work: () => void) => void leaving.push(work),
    leave(): void {
      if (!screen.isOpen()) return
      leaveOpen = () => {}
      leaving.splice(0).reverse().forEach(runSafely)
      fam.removeAllMapObjects()
      fam.hide()
    },

    /** On a narrow window it would open underneath the windows that the map's buttons have opened. */
    openPanel(panel: string): void {
      if (panel !== 'closed' && state.isSmallScreen) for (const { name } of windows()) screen.closeModal(name)
      state.activePanel = panel
      tellOfMove()
    },

    /** Takes the place of the one before; on a narrow window also that of the side panel. */
    openBottomPanel(panel: string): void {
      state.activeBottomPanel = panel
      if (state.isSmallScreen) state.activePanel = 'closed'
      tellOfMove()
    },
    closeBottomPanel(): void {
      state.activeBottomPanel = 'closed'
      tellOfMove()
    },

    openModal(name: string): void {
      // seen to change, it comes to the front also when it was the last one already
      state.lastClickedModal = 'dummy'
      queueMicrotask(() => setTimeout(() => (state.lastClickedModal = name)))
      if (state.activeModals.includes(name)) return
      // a phone shows one of the windows that its buttons open, or each would have to be closed by itself
      const ofButtons = windows().filter(({ noButton }) => !noButton)
      if (state.isSmallScreen && ofButtons.some(window => window.name === name))
        for (const other of ofButtons) screen.closeModal(other.name)
      state.activeModals.push(name)
      if (!state.isMobile) tellOfMove()
    },
    closeModal(name: string): void {
      state.activeModals = state.activeModals.filter(open => open !== name)
    },
    isModalOpened: (name: string): boolean => state.activeModals.includes(name),

    /** Shows the whole farm, or the whole country to a user without land. */
    refitBounds(): void {
      const [northEast, southWest] = currentUser()?.profile?.boundaries ?? []
      if (!northEast || !southWest) {
        fam.setCenterCZ()
        fam.setZoomCZ()
        return
      }
      fam.resetBounds(false)
      fam.extendBounds(northEast)
      fam.extendBounds(southWest)
      fam.fitBounds(null, false)
    },
  }

  leaveOpen = screen.leave

  const resized = () => (state.isSmallScreen = isNarrow())
  window.addEventListener('resize', resized)
  screen.onLeave(() => window.removeEventListener('resize', resized))
  return screen
}

/** One field that can't be drawn, or one part that fails, must not hold up the others. */
export function runSafely(work: () => void): void {
  try {
    work()
  } catch (failure) {
    console.error(failure)
  }
}

export type MapScreen = ReturnType<typeof openScreen>
