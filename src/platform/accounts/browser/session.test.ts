// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { encode } from '../../link/wire.ts'

const petr = { id: 'petr', token: 'his', tokenExpires: new Date('2030-01-01') }
test.each([
  ['has signed out', null, null, null],
  ['was followed by somebody else', petr, 'petr', 'his'],
  ['signed in with an earlier version', undefined, 'jana', 'hers'],
])('a killed browser that still knows somebody who %s', async (_, last, person, token) => {
  localStorage.clear()
  localStorage.setItem('orvana.token', 'hers')
  localStorage.setItem('orvana.user', 'jana')
  // Null is written as a record that nobody is signed in; undefined writes no record, and only
  // then do the two older keys decide.
  if (last !== undefined) localStorage.setItem('orvana.login', `1 ${encode(last)}`)
  vi.resetModules()
  // Imported after the storage is filled and the modules are reset, so no case inherits state from
  // the one before.
  const session = await import('./session.ts')
  await session.recallLogin()
  expect([session.personHere(), session.loginToken(), session.signingIn()]).toEqual([person, token, person !== null])
})
