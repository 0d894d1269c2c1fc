/*
 * Holds the rules by which moves of a card repeat, with the words that forms and lists show for
 * them and the server methods that save, delete and list them. Choices and labels are drawn from
 * the same lists, so what a form offers and what a label says agree. A rule's sentence is put
 * together from its way of repeating, its direction and its amount with the unit of the card.
 */
import {
  as,
  collection,
  type DocumentOf,
  language,
  method,
  ownedWhere,
  record,
  t,
  textTable,
} from '../../platform/data.ts'
import { type StoreScheduledMoveRuleForm, StoreScheduledMoveRulesSchema } from './schemas/storeScheduledMoveRules.ts'
import { asHeld, onlyId, type Submitted } from './stores.ts'
import { DIRECTIONS } from './tables/types.ts'

const repeatName = textTable('packages.stores.repeatType.', ['no_repeat', 'daily', 'weekly', 'monthly', 'yearly'])
/**
 * `custom` is a known way of repeating but is neither offered nor named here.
 */
const offeredRepeats = ['no_repeat', 'daily', 'weekly', 'monthly', 'yearly'] as const

/**
 * A function, so the texts are looked up at each call and not once when the module loads.
 */
const getDirectionOptions = () => [
  { text: t('packages.stores.storeScheduledMoveRuleDirection.direction_in'), value: DIRECTIONS[0] },
  { text: t('packages.stores.storeScheduledMoveRuleDirection.direction_out'), value: DIRECTIONS[1] },
]
/**
 * The comparison is strict: null or an unknown number gives an empty text.
 */
const getDirectionLabel = (direction: number | null | undefined): string =>
  getDirectionOptions().find(({ value }) => value === direction)?.text ?? ''

interface Rule {
  direction: number
  amount: number
  date: Date
  repeat_type: string
}

/** "Každý měsíc dne 5. výdej 200 kg"; nothing for a way of repeating that has no words. */
function getRuleText(
  rule: Rule,
  item: { unit?: string | null | undefined } | null | undefined,
  formatter: { number(value: number): string },
): string | undefined {
  // The day is taken in the local time zone of whoever runs this, so a date near midnight can read
  // as a different day elsewhere.
  const written = (day: Intl.DateTimeFormatOptions) => rule.date.toLocaleDateString(language(), day)
  const longDate = () => written({ month: 'long', day: 'numeric' })
  // Functions, so that only the wording that is needed gets built. A way of repeating without an
  // entry, such as `custom`, leaves `when` undefined.
  const begin: Partial<Record<string, () => string>> = {
    no_repeat: longDate,
    daily: () => t('packages.stores.repeatLabels.daily'),
    weekly: () => t('packages.stores.repeatLabels.weekly'),
    monthly: () => `${t('packages.stores.repeatLabels.monthly')} ${written({ day: 'numeric' })}`,
    yearly: () => `${t('packages.stores.repeatLabels.yearly')} ${longDate()}`,
  }
  const when = begin[rule.repeat_type]?.()
  const direction = getDirectionLabel(rule.direction).toLowerCase()
  // Without a unit the joined text would end in a space, "200 ", which `trimEnd` takes off.
  return when && [when, direction, formatter.number(rule.amount), item?.unit ?? ''].join(' ').trimEnd()
}

export const StoreScheduledMoveRules = collection('Orvana.Stores.ScheduledMoveRules', StoreScheduledMoveRulesSchema, {
  indexes: ['company_id', 'user_id', 'store_item_id'],
  finders: {
    REPEAT_TYPE: {
      NO_REPEAT: 'no_repeat',
      DAILY: 'daily',
      WEEKLY: 'weekly',
      MONTHLY: 'monthly',
      YEARLY: 'yearly',
      CUSTOM: 'custom',
    },
    REPEAT_TYPES: offeredRepeats,
    DIRECTIONS: { DIRECTION_IN: DIRECTIONS[0], DIRECTION_OUT: DIRECTIONS[1] },
    getRepeatTypeOptions: () => offeredRepeats.map(value => ({ text: repeatName(value), value })),
    getDirectionOptions,
    getDirectionLabel,
    getRuleText,
    // Without a list it finds all the caller's rules that aren't archived, newest first; an empty
    // list finds none. The result is not fetched yet.
    getStoreScheduledMoveRules({ list: ids }: { list?: readonly string[] | null | undefined } = {}) {
      const which = ids ? { _id: { $in: [...ids] } } : {}
      return this.find(ownedWhere({ ...which, archived: null }), { sort: { created: -1 } })
    },
  },
})

export type StoreScheduledMoveRule = DocumentOf<typeof StoreScheduledMoveRules>

/**
 * All of these run on the server. Saving and deleting need the right to edit stores, listing only
 * the right to view them, and the listing takes no ids to narrow it.
 */
export const StoreScheduledMoveRulesApi = {
  /** Gives the rule's id. */
  submitStoreScheduledMoveRule: method('Orvana_StoreScheduledMoveRules_SubmitStoreScheduledMoveRule', {
    args: [asHeld<Submitted<typeof StoreScheduledMoveRuleForm>>()],
    may: 'stores.edit',
    on: 'server',
    gives: as<string>(),
  }),
  deleteStoreScheduledMoveRule: method('Orvana_StoreScheduledMoveRules_DeleteStoreScheduledMoveRule', {
    args: [onlyId()],
    clean: true,
    may: 'stores.edit',
    on: 'server',
    gives: as<void>(),
  }),
  getStoreScheduledMoveRules: method('Orvana_StoreScheduledMoveRules_GetStoreScheduledMoveRules', {
    args: [record({})],
    clean: true,
    may: 'stores.view',
    on: 'server',
    gives: as<StoreScheduledMoveRule[]>(),
  }),
}
