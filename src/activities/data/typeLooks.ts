/*
 * Turns the code of a kind of work into what people see: its name, its colours and its place in a
 * list of choices. A name is looked for in the accounting's words, then the farm's own, then the
 * built-in texts, while colours come from the built-in types unless the caller hands in the farm's
 * records. `userActivities.ts` imports from here as well, so `UserActivities` may be touched only
 * inside functions, once both modules have loaded.
 */
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { ownedWhere, t, textTable } from '../../platform/data.ts'
import { type ActivityTheme, builtInTypes, defaultTheme } from './tables/typesOfWork.ts'
import { typeNames } from './typeNames.ts'
import { themeOf } from './typesOfWork.ts'
import { UserActivities, type UserActivity } from './userActivities.ts'

const tillingKinds = [1, 2, 3, 4, 5, 6, 7, 8, 9, 10] as const
const named = [
  'irrigating',
  'spraying',
  'harvesting',
  'planting',
  'fertilizing',
  'pasturing',
  'stalling',
  'cutting',
  'turning',
  'mturning',
  'moving',
  'movingToField',
  'movingToFieldReport',
  'movingtofieldreport',
  'scout_undecided',
  'transport',
  ...tillingKinds.map(kind => `tilling_${kind}` as const),
] as const
/** The text of tilling lacks an "l". */
const nameOf = textTable('activities.', [...named, 'tiling'])
/**
 * Narrows a code to the keys that `nameOf` was built with.
 */
const isNamed = (code: string): code is (typeof named)[number] => (named as readonly string[]).includes(code)

const colours = Object.fromEntries([...builtInTypes].map(([code, type]) => [code, type.theme]))
/**
 * Themes can be read by code as plain properties, where an unknown code gives undefined;
 * `getColor` falls back to the default theme.
 */
export const ActivityColors = Object.assign(colours, {
  default: defaultTheme,
  getColor: (code: string): ActivityTheme => builtInTypes.get(code)?.theme ?? defaultTheme,
})

/** Of a type that nobody knows, its code. */
export const builtInName = (code: string): string => typeLooks.getSystemActivityLabel(code) ?? t(code.toLowerCase())

// what people have named is no text: it is shown as they typed it
const ownName = (code: string) =>
  builtInTypes.has(code)
    ? undefined
    : (UserActivities.findOne(ownedWhere({ type_id: code }))?.name ?? typeNames().own[code])

export const ActivityLabels = {
  /** As the farm's accounting calls the type, or the farm itself; reactive. */
  getTypeLabel: (code: string | null | undefined): string =>
    code ? (typeNames().accounting[code] ?? ownName(code) ?? builtInName(code)) : '',
}

export const getActivityTypeLabel = ActivityLabels.getTypeLabel

interface TypeOption {
  value: string
}
interface OrderedUser {
  profile?: { views?: unknown }
}
type SavedOrder = { value?: string; order?: unknown }[]

/** Choices, as the types are called now. */
export const withLabels = <O extends TypeOption>(options: readonly O[]) =>
  options.map(option => ({ ...option, label: ActivityLabels.getTypeLabel(option.value) }))

export const typeLooks = {
  getTypeLabel: ActivityLabels.getTypeLabel,

  // A match in `own` wins over the built-in theme, and one without a colour gets the default.
  // Without `own`, the farm's types get the default too.
  activityThemeByTypeId(code: string, own?: readonly Pick<UserActivity, 'type_id' | 'theme'>[] | null): ActivityTheme {
    const type = own?.find(type => type.type_id === code)
    return type ? themeOf(type) : ActivityColors.getColor(code)
  },

  getSystemActivityLabel(code: string): string | undefined {
    if (code === ActivityType.TILLING) return nameOf('tiling')
    return isNamed(code) ? nameOf(code) : undefined
  },

  /** In the order that the user has given them; those that he never moved follow. */
  sortActivityTypes<O extends TypeOption>(options: readonly O[], user?: OrderedUser | null): (O & { order: number })[] {
    const views = user?.profile?.views as { activities?: { activity_types_order?: SavedOrder } } | undefined
    const saved = views?.activities?.activity_types_order
    if (!saved) return options.map((option, order) => ({ ...option, order }))
    // Types without a saved number are counted on from the length of the saved list: with three
    // saved as 0, 1 and 2, the first newcomer gets 3 and the next 4.
    let next = saved.length
    return options
      .map(option => {
        const order = saved.find(({ value }) => value === option.value)?.order
        // The spread makes new objects, so neither the caller's options nor their array is changed
        // by the sorting.
        return { ...option, order: typeof order === 'number' ? order : next++ }
      })
      .sort((one, other) => one.order - other.order)
  },
}
