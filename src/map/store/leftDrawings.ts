import { shallowRef, watch } from 'vue'
import {
  currentRoute,
  failureText,
  go,
  keepBegun,
  onUserChange,
  signingOut,
  standsAfterAll,
  useBegun,
} from '../../platform/browser.ts'
import { copy, type Failure, t } from '../../platform/data.ts'
import { $dialog } from '../../shell/offers.ts'
import { feedback } from '../../widgets/offers.ts'
import type { Draft } from './drawing.ts'
import type { OpenMap } from './openMap.ts'
import type { MapScreen } from './screen.ts'

/** A drawing whose owner has gone on to something else before it was stored. */
export interface LeftDrawing {
  /** Of its field or object. */
  name: string
  /** Why the server has refused it; nothing where nobody has tried to store it. */
  failure?: unknown
  /** Puts it on the map again, which may be another one than it was drawn on. */
  resume: (map: OpenMap) => unknown
  /** Has the device keep it until the function that this gives is called. */
  keep?: () => () => void
  /** It is on a map again, or thrown away. */
  letGo?: () => void
}

/** The one that the map is to take up. */
const drawingToResume = shallowRef<LeftDrawing>()
onUserChange(() => (drawingToResume.value = undefined))

export type BegunField = Pick<Draft, 'name' | 'since' | 'landUse'>

/** What was begun elsewhere goes on with a line on the map. */
export function drawField(begun: BegunField): void {
  drawingToResume.value = { name: begun.name, resume: map => map.drawing.resume(begun) }
  void go('map')
}

interface Drawn<T> {
  /** Under this name the device keeps it. */
  form: string
  /** Undefined while nothing would be lost. */
  typed: () => T | undefined
  isSaving: () => boolean
  again: (drawn: T) => LeftDrawing
}

/** It was left, and nobody has said yet what is to become of it. */
interface Left {
  isLeft?: boolean
}

/** A phone that needs its memory ends the page, and whoever reloads it doesn't think of the drawing: the device keeps it. */
export function useLeftDrawings<T extends object>(screen: MapScreen, { form, typed, isSaving, again }: Drawn<T>) {
  /** Of the map: a drawing may be left by going to another page. */
  const { path } = currentRoute()
  /** What was being drawn when its owner signed out: by the time the device keeps it, the map is empty. */
  let interrupted: T | undefined
  const keepNow = useBegun<T & Left>({
    name: () => form,
    typed: () => interrupted ?? typed(),
    isSaving,
    goOn(drawn) {
      const left = againOf(drawn)
      const wanted = drawingToResume.value
      // on the map it would be a tap away from being stored, though he may have called it off
      if (drawn.isLeft && !wanted) return offerAgain(screen, left)
      // what somebody has just asked for comes first
      const resume: LeftDrawing['resume'] = map => {
        wanted?.resume(map)
        offerAgain(screen, left)
      }
      drawingToResume.value = wanted ? { ...wanted, resume } : left
    },
  })
  const againOf = (drawn: T): LeftDrawing => ({
    ...again(drawn),
    keep() {
      const letGo = keepBegun(path, form, { ...copy(drawn), isLeft: true } satisfies Left)
      // from now on it is there, and not in the form as well
      keepNow()
      return letGo
    },
  })
  function leave(drawn: T): void {
    if (signingOut()) interrupted = copy(drawn)
    else offerAgain(screen, againOf(drawn))
  }
  return { keepNow, againOf, leave }
}

/**
 * Nothing that somebody has drawn goes without his word, whichever way he has left it: he is asked what is to become of
 * it, as soon as nothing else is being drawn.
 */
export function offerAgain(screen: MapScreen, left: LeftDrawing): void {
  // what its owner has called off is as unsaved as before
  const isRefused = !!left.failure && (left.failure as Failure).error !== 'link.cancelled'
  const reason = isRefused ? failureText(left.failure) : ''
  // what was refused is in the list of changes that wait for their owner
  const kept = left.letGo || isRefused || !left.keep ? left : { ...left, letGo: left.keep() }
  // what he has left it for may be another drawing, which begins in the same breath
  queueMicrotask(() => {
    if (!screen.isDrawing()) return ask(screen, kept, reason)
    feedback('map.left.later', 10_000, { name: left.name, reason })
    const stop = watch(screen.isDrawing, () => {
      stop()
      ask(screen, kept, reason)
    })
  })
}

function ask(screen: MapScreen, left: LeftDrawing, reason: string): void {
  let isWanted = false
  let isAnswered = false
  const close = $dialog.ConfirmationDialog({
    props: {
      title: t('map.left.title', { name: left.name }),
      message: `${reason} ${t('map.left.kept')}`.trim(),
      buttonCancelText: t('map.left.drop'),
      buttonConfirmationText: t('map.left.back'),
      persistent: true,
    },
    on: {
      'on-confirm'() {
        isWanted = true
        // of two that were asked about at once the first is on the map by now
        if (screen.isOpen() && screen.isDrawing()) return offerAgain(screen, left)
        drawingToResume.value = left
        if (!screen.isOpen()) void go('map')
      },
      'close-dialog'() {
        isAnswered = true
        if (!isWanted) left.letGo?.()
      },
    },
  })
  // what was called off had arrived before
  void standsAfterAll(left.failure).then(stands => {
    if (!stands || isAnswered) return
    close()
    left.letGo?.()
  })
}

/** Takes up the drawing that somebody wants to go on with, as soon as the fields around it are there. */
export function resumeDrawings(map: OpenMap): void {
  const { state } = map.screen
  const isReady = () => !state.fieldsLoaded || state.fieldsFetchFinished || state.fieldsMissing
  watch(
    () => (isReady() ? drawingToResume.value : undefined),
    left => {
      if (!left) return
      drawingToResume.value = undefined
      left.resume(map)
      left.letGo?.()
    },
    { immediate: true },
  )
}
