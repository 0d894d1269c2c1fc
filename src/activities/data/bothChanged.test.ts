/*
 * Checks that two differing kinds of work both appear in the message, the stored one first. Only
 * the message's own text is registered, so the kinds show as their text keys.
 */
import { expect, test } from 'vitest'
import { addTexts } from '../../platform/data.ts'
import { startMirror } from '../../platform/documents/browser/mirror.ts'
import { withDifference } from './bothChanged.ts'

test('of a kind of work that two have changed both kinds are named', () => {
  startMirror()
  addTexts('cs', { 'activities.form.differs': '{{label}}: {{stored}} × {{typed}}' })
  const [stored, typed] = ['harvesting', 'tilling_3'].map(activity_type => ({ activity_type }))
  const told = withDifference('Druh', 'activity_type', stored!, typed!)
  expect(told).toBe('Druh: activities.harvesting × activities.tilling_3')
})
