import { createHash } from 'node:crypto'
import type { Company } from '../../../accounts/data/companies.ts'
import { PublicKeys } from '../../../people/data/publicKeys.ts'
import { rateLimit, readDelivery, route } from '../../../platform/server.ts'
import { type Delivered, takeDelivery } from '../importing.ts'
import { sound } from './stations.ts'

// MyOcto isn't asked: it sends a list of fillings, each with the fields of `DeliveredSchema`, and `cancelled` where one
// has been taken back. What is sent once more changes nothing, so after a lost answer it can simply be repeated.

/** More of them would keep everybody else waiting. */
const MOST = 1000
const countWrongKey = rateLimit(20)

/** Whose key the request comes with. */
function senderOf(authorization: string | undefined): Company | undefined {
  const key = /^Bearer (\S{20,200})$/.exec(authorization ?? '')?.[1]
  return key ? PublicKeys.findCompany(createHash('sha256').update(key).digest('hex')) : undefined
}

/** However their system writes it: true, "true", 1. */
const isYes = (said: unknown): boolean =>
  said === true || said === 1 || (typeof said === 'string' && /^\s*(true|1)\s*$/i.test(said))

function asDelivered(sent: unknown): Delivered {
  const { cancelled, ...filling } = Object(sent) as Delivered['filling'] & { cancelled?: unknown }
  return { filling, cancelled: isYes(cancelled), raw: JSON.stringify(sent) }
}

route('POST', '/api/refueling/myocto', 'everyone', async (request, reply) => {
  const company = senderOf(request.headers.authorization)
  if (!company) {
    countWrongKey()
    return reply.code(401).send({ error: 601, reason: 'common.unauthorized' })
  }
  const sent = await readDelivery(company._id, request)
  if (!Array.isArray(sent)) return reply.code(400).send({ error: 400, reason: 'common.badArguments' })
  if (sent.length > MOST) return reply.code(413).send({ error: 413, reason: 'refueling.stations.tooMany' })
  const { good, refused } = sound(sent.map(asDelivered))
  const taken = await takeDelivery(company, 'myocto', good)
  // a delivery of which nothing could be used hasn't been taken in
  return reply.code(refused.length && !good.length ? 422 : 200).send({ ...taken, refused })
})
