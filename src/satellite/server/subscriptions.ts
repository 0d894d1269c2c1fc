/*
 * Keeps the orders of advice on nitrogen and carries them along when their fields change. An order
 * runs while its end lies ahead, and it is stopped by moving that end into the past, not by
 * removing it. Fields that are divided or merged hand copies to their successors and stop their
 * own order. A field that returns gets its order back, found by the creation time and start that
 * all copies share.
 */
import { collection, date, free, owned, record, text } from '../../platform/data.ts'
import { Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { hangsOnField } from '../../fields/data/hangsOnField.ts'
import { MADE_OF, relativesOf } from '../../fields/data/relatives.ts'
import type { NitrogenOrder, NitrogenSubscription } from '../data/imagery.ts'

const HOUR = 3_600_000

/** Orders of advice on nitrogen. A change of the amount is kept as a new order for the same span. */
export const VultusNitrogenSubscriptions = collection(
  'Orvana.Vultus.NitrogenSubscriptions',
  record({
    _id: text().optional(),
    user_id: text().optional(),
    company_id: text().optional(),
    field_id: text(),
    v: free<NitrogenOrder>(),
    created: date(),
    updated: date(),
  }),
  {
    grows: true,
    indexes: ['field_id'],
    finders: {
      // A changed amount shares its span with the order before it, so the ends tie and the later
      // creation decides.
      findByFieldId(fieldId: string): NitrogenSubscription | undefined {
        return this.findOne({ field_id: fieldId }, { sort: { 'v.data.timeSpan.endAt': -1, created: -1, _id: -1 } })
      },
      setEndOfSubscriptionById(id: string): void {
        const end = new Date(Date.now() - HOUR)
        this.update(id, { $set: { 'v.data.timeSpan.endAt': end, updated: end } })
      },
      ofField(fieldId: string): NitrogenSubscription[] {
        return this.find({ field_id: fieldId }).fetch()
      },
    },
  },
)

type Order = NonNullable<ReturnType<typeof VultusNitrogenSubscriptions.findOne>>
const runsAt = ({ v }: Order, at: Date) => v.data.timeSpan.endAt > at

/** What runs goes on for the fields that take its field's place. */
function passOn(order: Order, fields: readonly { _id: string }[], at: Date): void {
  if (!runsAt(order, at)) return
  // The copies keep `created` and the full span, by which `returned` knows them again; only the
  // `_id` is left out, as each copy is a record of its own.
  const { _id, ...same } = order
  for (const field of fields) VultusNitrogenSubscriptions.insert({ ...same, field_id: field._id })
  VultusNitrogenSubscriptions.setEndOfSubscriptionById(_id)
}

hangsOnField({
  collection: VultusNitrogenSubscriptions,
  by: 'field_id',
  // An end that is still to come changes nothing yet, since stopping an order takes effect at
  // once.
  ended: (order, { at }) => {
    if (at <= new Date() && runsAt(order, at)) VultusNitrogenSubscriptions.setEndOfSubscriptionById(order._id)
  },
  divided: (order, { parts, at }) => passOn(order, parts, at),
  merged: (order, { made, at }) => passOn(order, [made], at),
  returned(order, { field, meanwhile, parts, at }) {
    if (!runsAt(order, at) || !parts.some(({ _id }) => _id === order.field_id)) return
    const { startAt, endAt } = order.v.data.timeSpan
    const isSame = ({ v, created }: NitrogenSubscription) =>
      +created === +order.created && +v.data.timeSpan.startAt === +startAt
    const ordersOf = ({ _id }: { _id: string }) => VultusNitrogenSubscriptions.ofField(_id).filter(isSame)
    const [own] = ordersOf(field)
    // The field's own order was stopped when it was passed on, so it gets back the end that the
    // copy still carries, instead of a second order.
    if (own) {
      VultusNitrogenSubscriptions.update(own._id, { $set: { 'v.data.timeSpan.endAt': endAt, updated: new Date() } })
      return
    }
    const former = relativesOf(Fields.find(owned(order.field_id), withoutOutline).fetch(), MADE_OF)
    const isOfField = former.some(({ _id }) => _id === field._id)
    // it came there with land of another field, for which it had been ordered
    const isOfOther = former.some(each => !meanwhile.some(({ _id }) => _id === each._id) && ordersOf(each).length > 0)
    // Without an order of its own, the field takes a copy only if the part was made of it and no
    // other former field, outside `meanwhile`, holds the same order.
    const { _id, ...same } = order
    if (isOfField && !isOfOther) VultusNitrogenSubscriptions.insert({ ...same, field_id: field._id })
  },
})
