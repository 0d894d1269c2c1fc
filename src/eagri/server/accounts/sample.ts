/*
 * Fills the profile of each sample farm's person with a company and an account at the portal, then
 * sets the badge for entered credentials. The steps for one farm all work on the user id that
 * samplePerson gives.
 */
import { newId } from '../../../platform/data.ts'
import { sample, samplePerson } from '../../../platform/server.ts'
import { BADGE, setBadge } from '../../data/portal/badges.ts'
import { Users } from '../../../accounts/data/users.ts'

/** Both farms have their accounts at the portal, so that their land can be updated. */
const farms: [Parameters<typeof samplePerson>[0], Record<string, string>, string][] = [
  [
    'farmer',
    {
      name: 'Farma Horní Lhota',
      id: '27481531',
      vat: 'CZ27481531',
      street: 'Horní Lhota 12',
      accountNumber: '19-2000145399/0800',
    },
    '1000120011',
  ],
  ['neighbour', { name: 'Karel Beneš', id: '76543218', street: 'Horní Lhota 31' }, '1000120022'],
]

sample('portal accounts', ['accounts'], () => {
  for (const [person, about, subjectId] of farms) {
    const userId = samplePerson(person)
    const company = { _id: newId(), ...about, city: 'Horní Lhota', zip: '58813' }
    const eagri = { username: person === 'farmer' ? 'novotna' : 'benes', password: `klic-${subjectId}`, subjectId }
    // The account is written twice, within the entry of profile.companies and on the profile
    // itself, while profile.company leaves it out.
    Users.update(userId, {
      $set: { 'profile.companies': [{ ...company, eagri }], 'profile.company': company, 'profile.eagri': eagri },
    })
    setBadge(userId, BADGE.EAGRI_CREDENTIALS)
  }
})
