import { orderOfRows } from '../../core/data/schemas/order.ts'
import {
  type AnyRecord,
  anything,
  as,
  collection,
  type DocumentOf,
  type Input,
  list,
  method,
  ownedWhere,
  publication,
  record,
  t,
  text,
  userIsInGroup,
} from '../../platform/data.ts'
import { SEE_CARDS } from './permissions.ts'
import { type StoreForm, StoresSchema } from './schemas/stores.ts'

/** A stored theme holds a colour, never the word "custom": that entry stands for one that the user mixes. */
const STORE_THEMES = {
  WHITE: { text: 'common.colors.white', color: '#FFFFFF', dark: false },
  BLACK: { text: 'common.colors.black', color: '#212121', dark: true },
  BROWN: { text: 'common.colors.brown', color: '#6D4C41', dark: true },
  RED: { text: 'common.colors.red', color: '#E53935', dark: true },
  ORANGE: { text: 'common.colors.orange', color: '#FB8C00', dark: true },
  YELLOW: { text: 'common.colors.yellow', color: '#FDD835', dark: false },
  GREEN: { text: 'common.colors.green', color: '#43A047', dark: true },
  TEAL: { text: 'common.colors.teal', color: '#00897B', dark: true },
  BLUE: { text: 'common.colors.blue', color: '#1E88E5', dark: true },
  CYAN: { text: 'common.colors.cyan', color: '#00ACC1', dark: true },
  PURPLE: { text: 'common.colors.purple', color: '#8E24AA', dark: true },
  CUSTOM: { text: 'common.colors.custom', color: 'custom', dark: false },
} as const
const themes = Object.values(STORE_THEMES)

export interface StoreTheme {
  color: string
  dark: boolean
}

/** Stores change only through the methods of `StoresApi`. */
export const Stores = collection('Orvana.Stores', StoresSchema, {
  indexes: ['company_id', 'user_id'],
  finders: {
    PUB: {
      ALL: publication('Orvana_Stores_All', { may: SEE_CARDS }),
      /** Of one farm, for the back office. */
      ADMIN_ALL: publication('Orvana_Stores_AdminAll', { args: [text()], may: () => userIsInGroup('admins') }),
    },
    STORE_THEMES,

    getThemesOptions: () =>
      themes.map(({ text: key, color, dark }) => ({
        text: t(key),
        value: color,
        dark,
        custom: color === STORE_THEMES.CUSTOM.color,
      })),
    isThemeCustom: ({ color, dark }: StoreTheme): boolean =>
      !themes.some(theme => theme.color === color && theme.dark === dark),

    /** The caller's stores in his order. */
    getStores({ list: ids }: { list?: readonly string[] | null | undefined } = {}) {
      const which = ids ? { _id: { $in: [...ids] } } : {}
      return this.find(ownedWhere({ ...which, archived: null }), { sort: { order: 1, created: -1 } })
    },
  },
})

export type Store = DocumentOf<typeof Stores>

/**
 * A new record, or of a stored one the fields that were changed. In `before` a form sends what these were when it was
 * opened.
 */
export type Submitted<Form extends AnyRecord> =
  Input<Form> | (Partial<Input<Form>> & { _id: string; before?: Readonly<Record<string, unknown>> })
/** Records as the screens hold them, with what they show beside them; the server takes what it knows. */
export const asHeld = <T extends object>() => anything<T>()
export const onlyId = () => record({ _id: text() })
export const onlyThese = () => record({ list: list(text()).optional() })

const server = { on: 'server' } as const

export const StoresApi = {
  /** Gives the store's id. */
  submitStore: method('Orvana_Stores_SubmitStore', {
    args: [asHeld<Submitted<typeof StoreForm>>()],
    may: 'stores.edit',
    ...server,
    gives: as<string>(),
  }),
  /** Takes its cards, their moves and rules along. */
  deleteStore: method('Orvana_Stores_DeleteStore', {
    args: [onlyId()],
    clean: true,
    may: 'stores.edit',
    ...server,
    gives: as<void>(),
  }),
  getStores: method('Orvana_Stores_GetStores', {
    args: [onlyThese()],
    clean: true,
    may: SEE_CARDS,
    ...server,
    gives: as<Store[]>(),
  }),
  updateStoreOrder: method('Orvana_Stores_UpdateStoreOrder', {
    args: [orderOfRows],
    clean: true,
    may: 'stores.edit',
    ...server,
    gives: as<void>(),
  }),
  getSelectOptions: method('Orvana_Stores_GetSelectOptions', {
    args: [onlyThese()],
    clean: true,
    may: SEE_CARDS,
    ...server,
    gives: as<{ text: string; value: string; theme: StoreTheme }[]>(),
  }),
}
