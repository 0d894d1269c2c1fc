// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { session } from '../../platform/browser.ts'
import { feedback, feedbackWithUndo } from './feedback.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const shown = () => session.get('snackbar') && session.get('snackbartext')
const undo = () => session.get('snackbarundo')

test('what can be taken back is offered again after a message that came in between', () => {
  const takeBack = () => Promise.resolve()
  feedbackWithUndo('archived', takeBack)
  vi.advanceTimersByTime(1000)
  feedback('first')
  vi.advanceTimersByTime(1000)
  feedback('second')
  expect([shown(), undo()]).toEqual(['second', undefined])
  vi.advanceTimersByTime(4000)
  expect([shown(), undo()]).toEqual(['archived', takeBack])
  vi.advanceTimersByTime(6000)
  expect([shown(), undo()]).toEqual([false, undefined])
})

test('an offer that is withdrawn does not come back', () => {
  feedbackWithUndo('finished', () => Promise.resolve())
  feedback('')
  feedback('saved')
  vi.advanceTimersByTime(4000)
  expect([shown(), undo()]).toEqual([false, undefined])
})

test('a later change takes the place of the one that could be taken back', () => {
  const later = () => Promise.resolve()
  feedbackWithUndo('archived', () => Promise.resolve())
  feedbackWithUndo('finished', later)
  feedback('saved')
  vi.advanceTimersByTime(4000)
  expect([shown(), undo()]).toEqual(['finished', later])
})
