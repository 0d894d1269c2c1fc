/*
 * Turns repeating rules into stock moves. A submitted rule is saved and booked at once in one
 * transaction, while a start of the server and a nightly run go through the rules of all owners.
 * Both ways end in `book`, and `booked_to` on the rule marks how far it has come, so that no date
 * is booked twice.
 */
import { addDays, endOfDay } from '../../core/data/dates.ts'
import { dueDates, MOST_AT_ONCE } from '../../core/data/repetition.ts'
import { Failure, type Input, ownedAlive, same, t } from '../../platform/data.ts'
import { answer, asUser, atStart, inTurns, schedule, transact } from '../../platform/server.ts'
import { ItemMoves } from '../data/itemMoves.ts'
import { StoreScheduledMoveRuleForm } from '../data/schemas/storeScheduledMoveRules.ts'
import { StoreItems } from '../data/storeItems.ts'
import { StoreScheduledMoveRules, StoreScheduledMoveRulesApi } from '../data/storeScheduledMoveRules.ts'
import { liveCard } from './cards.ts'
import { entered, mustBePositive, mustBeUnchanged } from './enteredValues.ts'

/** Books what a rule has due by the end of the day. The rule knows how far it is, in the same transaction. */
function book(ruleId: string, today: Date): void {
  transact(() => {
    // Read anew in the transaction, since the rule may have been archived or booked after the
    // caller listed it.
    const rule = StoreScheduledMoveRules.findOne({ _id: ruleId, archived: null })
    const due = rule ? dueDates(rule.date, rule.repeat_type, rule.booked_to, endOfDay(today)) : []
    if (!rule || !due.length) return
    const { user_id, company_id, store_item_id, direction, amount } = rule
    // the owner may have gone over to another farm
    const usually = StoreItems.findOne(store_item_id)?.move_defaults
    // The sign of the direction picks the default. If the card isn't found, the moves go in
    // without a type.
    const type = direction > 0 ? usually?.move_in_default_type : usually?.move_out_default_type
    const move = { user_id, company_id, store_item_id, direction, amount, type, note: t('stores.rule.note') }
    for (const date of due) ItemMoves.insert({ ...move, date })
    // Set to the last date booked and not to today, so it never passes a date that has no move
    // yet.
    StoreScheduledMoveRules.update(ruleId, { $set: { booked_to: endOfDay(due.at(-1)!) } })
  })
}

/** Books all rules of all farms; days on which the server was off are made up for. */
export async function bookScheduledMoves(today = new Date()): Promise<void> {
  const rules = StoreScheduledMoveRules.find({ archived: null }, { fields: { user_id: 1 } }).frozen()
  for await (const { _id, user_id } of inTurns(rules)) {
    try {
      asUser(user_id, () => book(_id, today))
    } catch (error) {
      // One failing rule doesn't hold up the others. Its `booked_to` stays where it was, so the
      // next run tries the same dates again.
      console.error(`The scheduled move ${_id} could not be booked:`, error)
    }
  }
}

/**
 * Saves the rule and gives its id, but books nothing: the caller does that, in the same
 * transaction.
 */
export function createOrUpdateStoreScheduledMoveRule(given: unknown): string {
  const { _id, ...values } = entered(StoreScheduledMoveRuleForm, given)
  const before = _id ? StoreScheduledMoveRules.findOne(ownedAlive(_id)) : undefined
  if (_id && !before) throw new Failure(404, 'common.notFound')
  // The checks below look at the whole rule, including fields that an update doesn't give.
  const rule = { ...before, ...values }
  mustBePositive(rule.amount)
  if (liveCard(rule.store_item_id).store_id !== rule.store_id) throw new Failure(422, 'stores.refusals.noCard')
  if (!before) return StoreScheduledMoveRules.insert(rule as Input<typeof StoreScheduledMoveRuleForm>)

  // a rule that has booked moves and gets another plan holds from today on: the past isn't booked twice
  const yesterday = endOfDay(addDays(new Date(), -1))
  const { booked_to } = before
  const isOtherPlan = !same([rule.date, rule.repeat_type], [before.date, before.repeat_type])
  // A rule booked to 10 March and given another rhythm on 20 March continues from the end of the
  // 19th, so the 20th is the first day it can book. Without `booked_to` nothing is skipped, and
  // dates in the past are still booked.
  const anew = booked_to && booked_to < yesterday && isOtherPlan && { booked_to: yesterday }
  mustBeUnchanged(before, given, values)
  StoreScheduledMoveRules.change(before._id, { $set: { ...values, ...anew } })
  return before._id
}

answer(StoreScheduledMoveRulesApi.submitStoreScheduledMoveRule, given =>
  transact(() => {
    const id = createOrUpdateStoreScheduledMoveRule(given)
    const rule = StoreScheduledMoveRules.findOne(id)!
    // Reaching the limit is refused as well, because there may be more dates behind it. The throw
    // undoes the saved rule along with the transaction.
    if (dueDates(rule.date, rule.repeat_type, rule.booked_to, endOfDay(new Date())).length === MOST_AT_ONCE)
      throw new Failure(422, t('stores.refusals.tooManyMoves', { most: MOST_AT_ONCE }))
    book(id, new Date())
    return id
  }),
)
// Moves that the rule has booked stay; only later runs pass it over.
answer(StoreScheduledMoveRulesApi.deleteStoreScheduledMoveRule, ({ _id }) => {
  StoreScheduledMoveRules.change(ownedAlive(_id), { $set: { archived: new Date() } })
})
answer(StoreScheduledMoveRulesApi.getStoreScheduledMoveRules, () =>
  StoreScheduledMoveRules.getStoreScheduledMoveRules().fetch(),
)

atStart(() => bookScheduledMoves())
// Five minutes past midnight, when the new day's moves have just become due.
schedule('5 0 * * *', () => bookScheduledMoves())
