/*
 * Checks how lists of roles turn into words and which strings count as e-mail addresses. The
 * expected words are Czech labels, which have to be registered before the cases run.
 */
import { expect, test } from 'vitest'
import { addTexts } from '../../../platform/data.ts'
import { isAddress } from './emailAddress.ts'
import { rightsInWords } from './rightsInWords.ts'

addTexts('cs', {
  'packages.users.roles.activity': 'Aktivity',
  'packages.users.roles.field': 'Pole',
  'people.rights.ownWork': 'Vlastní aktivity',
})

// For the writing driver both columns come out as his own work; what is edited is dropped from
// what is seen, so `sees` ends up empty.
test.each([
  { role: 'agronomist', roles: ['fields.view', 'activities.view', 'activities.edit'], edits: 'Aktivity', sees: 'Pole' },
  { role: 'driver', roles: ['activities.view', 'activities.owner.view'], edits: '', sees: 'Vlastní aktivity' },
  // he sees no other work, so he edits no other
  { role: 'writing driver', roles: ['activities.edit', 'activities.owner.view'], edits: 'Vlastní aktivity', sees: '' },
  {
    role: 'onlooker who writes his own',
    roles: ['activities.view', 'activities.owner.edit'],
    edits: 'Vlastní aktivity',
    sees: 'Aktivity',
  },
])('the rights of a $role in words', ({ roles, edits, sees }) => {
  expect(rightsInWords(roles)).toEqual({
    edits: edits ? [edits] : [],
    sees: sees ? [sees] : [],
    machines: undefined,
  })
})

test('machines that somebody is limited to are counted, work without one is none', () => {
  // Three roles carry the prefix and one is discounted, which leaves 2; a lone discounted role
  // gives 0, not undefined, because he is still limited.
  expect(rightsInWords(['machine.a1', 'machine.b2', 'machine.without_machine']).machines).toBe(2)
  expect(rightsInWords(['machine.without_machine']).machines).toBe(0)
})

// Each dot or hyphen needs a word character after it, and `\w` covers ASCII only, hence the
// refusals of `..` and `ž`.
test.each([
  ['jan.novak-mladsi@farma-horni.cz', true],
  ['jan@farma', false],
  ['jan..novak@farma.cz', false],
  ['jan+traktor@farma.cz', false],
  ['žaneta@farma.cz', false],
  // a pattern that tries every way to divide this would never end
  ['a'.repeat(100_000), false],
])('whether %.40s is an address', (text, is) => expect(isAddress(text)).toBe(is))
