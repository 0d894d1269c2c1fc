import { expect, test } from 'vitest'
import { type KeyAssignment, movedBy } from './outcome.ts'
import { type Filling, MACHINES, type Partner } from './sides.ts'

const zetor: Partner = { _id: '1', name: 'Zetor', key: 'P' }
const tatra: Partner = { _id: '2', name: 'Tatra', key: '' }
const twin: Partner = { _id: '3', name: 'Druhý Zetor', key: 'P' }

const filled = (device_number_plate: string, uk_device: string, machine?: { _id: string }, more = {}): Filling =>
  ({ _id: '', device_number_plate, uk_device, machine, trans_date: new Date(2026, 4, 1), ...more }) as Filling
const sold = { _id: '9' }
/** Three of the tractor, two of a card that nobody knows, and three of a machine that was sold. */
const fillings = [
  filled('P', 'C1', zetor),
  filled('P', 'C2', zetor),
  filled('P', 'C2', zetor),
  filled('', 'X'),
  filled('', 'X'),
  filled('S', '', sold),
  filled('S', '', sold, { trans_date: new Date(2026, 4, 9), activities: [{}] }),
  filled('S', '', sold, { trans_date: new Date(2026, 5, 1) }),
]

test.each<[string, KeyAssignment, string[], Partner[]?]>([
  ['a key typed wrongly leaves a machine without its fillings', { selectedId: '1', selectedKey: 'PP' }, ['Zetor -3']],
  ['so does none', { selectedId: '1', selectedKey: '' }, ['Zetor -3']],
  ['a new key takes the place of the former one', { selectedId: '1', selectedKey: 'X' }, ['Zetor +2 -3']],
  ['a key may know fewer of them', { selectedId: '1', selectedKey: 'C2' }, ['Zetor -1']],
  ['a machine without a key only gains', { selectedId: '2', selectedKey: 'X' }, ['Tatra +2']],
  ['what a sold one has burned stays its', { selectedId: '2', selectedKey: 'S' }, ['Tatra +1']],
  ['what another one has stays there', { selectedId: '2', selectedKey: 'P' }, []],
  [
    'unless the other one comes first, wherever it stands in the list',
    { selectedId: '0', selectedKey: 'P' },
    ['Zetor -3', 'Starý Zetor +3'],
    [{ _id: '0', name: 'Starý Zetor', key: '' }],
  ],
  ['or it gives its key away', { selectedId: '2', originalId: '1', selectedKey: 'C2' }, ['Zetor -3', 'Tatra +2']],
  [
    'the next one with the same key takes over',
    { selectedId: '1', selectedKey: '' },
    ['Zetor -3', 'Druhý Zetor +3'],
    [twin],
  ],
])('%s', (_, choice, told, more = []) => {
  const moved = movedBy(MACHINES, fillings, [zetor, tatra, ...more], choice)
  expect(
    moved.map(({ partner, gained, lost }) =>
      [partner.name, gained && `+${gained}`, lost && `-${lost}`].filter(Boolean).join(' '),
    ),
  ).toEqual(told)
})
