/*
 * Lays a partly filled form and a partial history over empty defaults, asks lastMachine, and
 * flattens its answer to one line of machine, implements, driver and tillage. An expected
 * undefined means that nothing is offered.
 */
import { expect, test } from 'vitest'
import { lastMachine } from './lastMachine.ts'

const named = (...names: string[]) => names.map(name => ({ _id: name, name }))
/**
 * Liaz, brány and petr are absent on purpose: a work that names them has lost its machine,
 * implement or driver.
 */
const offered = {
  machines: named('Zetor', 'Fendt'),
  implements: named('pluh', 'podmítač', 'vlek'),
  people: [{ value: 'tomas', label: 'Tomáš' }],
}
const ploughed = {
  activity_type: 'tilling',
  machine_id: 'Zetor',
  implements: ['pluh'],
  driver_id: 'tomas',
  activity_data: { tilling_type: 1 },
}
const carried = { activity_type: 'transport', machine_id: 'Fendt', implements: ['vlek'], driver_id: 'tomas' }
/**
 * Stands second in the histories, so Fendt in an answer shows that the work before it was passed
 * over.
 */
const inFendt = { ...ploughed, machine_id: 'Fendt' }

type Asked = Parameters<typeof lastMachine>
// Work of another kind gives neither its implements nor a tillage, so carried yields Fendt and
// Tomáš without vlek; once the form names Fendt itself, nothing new is left to offer.
test.each<[string, Asked[0], Partial<Asked[1]>, string | undefined]>([
  ['nobody has done anything', {}, {}, undefined],
  ['it was done before', {}, { ofKind: [ploughed, inFendt] }, 'Zetor pluh Tomáš 1'],
  ['the latest is a plan', {}, { ofKind: [{ ...ploughed, done: false }, inFendt] }, 'Fendt pluh Tomáš 1'],
  ['the machine was sold', {}, { ofKind: [{ ...ploughed, machine_id: 'Liaz' }, inFendt] }, 'Fendt pluh Tomáš 1'],
  ['the implement was sold', {}, { ofKind: [{ ...ploughed, implements: ['brány'] }] }, 'Zetor Tomáš 1'],
  ['the driver has left', {}, { ofKind: [{ ...ploughed, driver_id: 'petr' }] }, 'Zetor pluh 1'],
  ['the answer is still of another kind', {}, { ofKind: [carried] }, undefined],
  ['nobody has done this kind', {}, { ofOtherKinds: [carried] }, 'Fendt Tomáš'],
  ['the tillage is chosen', { activity_data: { tilling_type: 2 } }, { ofKind: [ploughed] }, 'Zetor pluh Tomáš'],
  ['the form has named the machine', { machine_id: 'Zetor' }, { ofKind: [ploughed] }, 'Zetor pluh Tomáš 1'],
  ['the form has named another', { machine_id: 'Fendt' }, { ofKind: [ploughed] }, undefined],
  ['the form has named all there is', { machine_id: 'Fendt' }, { ofOtherKinds: [carried] }, undefined],
])('what the form offers to take over where %s', (_, work, latest, expected) => {
  const last = lastMachine({ activity_type: 'tilling', ...work }, { ofKind: [], ofOtherKinds: [], ...latest }, offered)
  const told = last && [
    last.machine.name,
    ...last.tools.map(({ name }) => name),
    last.driver?.label,
    last.tillage?.value,
  ]
  // Missing parts drop out of the line, as in Zetor pluh 1 without a driver; without an answer the
  // whole chain gives undefined, not an empty string.
  expect(told?.filter(Boolean).join(' ')).toBe(expected)
})
