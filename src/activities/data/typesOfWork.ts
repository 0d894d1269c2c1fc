import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { type AnyRecord, ownedWhere, securityQueryWrapper } from '../../platform/data.ts'
import { schemaOf } from './schemas/byType.ts'
import { ActivitySystemTypes } from './tables/systemTypes.ts'
import { type ActivityTheme, builtInTypes, defaultTheme, type TypeOfWork, unknownType } from './tables/typesOfWork.ts'
import { UserActivities, type UserActivity } from './userActivities.ts'

export { type ActivityTheme, type TypeOfWork } from './tables/typesOfWork.ts'

const { LIVESTOCK, FIELD } = ActivitySystemTypes.TYPE

/** A farm's own kind of work, told in the words of the built-in ones. */
export function ownType(own: UserActivity): TypeOfWork {
  const livestock = own.system_type === LIVESTOCK
  return {
    work: livestock ? 'livestock' : own.system_type === FIELD ? 'field' : 'general',
    onFields: !livestock,
    data: own.has_product ? 'harvesting' : 'nothing',
    product: !!own.has_product,
    ownSection: !!own.has_product,
    forcedFuel: !!own.force_include_fuel_report,
    fuelUnit: own.fuel_unit,
    theme: themeOf(own),
  }
}

export const themeOf = ({ theme }: Pick<UserActivity, 'theme'>): ActivityTheme =>
  theme?.color
    ? { background: theme.color, backgroundColor: theme.color, textColor: theme.dark ? '#ffffff' : '#000000' }
    : defaultTheme

const ofFarm = (code: string, userId: string | undefined) =>
  userId ? securityQueryWrapper({ type_id: code }, userId) : ownedWhere({ type_id: code })

/** All that is known of a kind of work, built in or the farm's own; one that has been removed counts as general. */
export function typeOfWork(code: string | null | undefined, userId?: string): TypeOfWork {
  if (!code) return unknownType
  const known = builtInTypes.get(code)
  if (known) return known
  const own = UserActivities.findOne(ofFarm(code, userId))
  return own ? ownType(own) : unknownType
}

const nothingChosen: readonly unknown[] = [undefined, null, '', ActivityType.EMPTY, ActivityType.NOT_SELECTED]

const codesOf = (work: TypeOfWork['work'], builtIn: readonly string[], userId?: string): string[] => [
  ...builtIn,
  ...UserActivities.ofUser(userId).flatMap(own => (ownType(own).work === work ? own.type_id : [])),
]

/** What can be asked of a kind of work; `Activities` carries these questions. */
export const typeQuestions = {
  /** Nothing for a type that is yet to be chosen. */
  getSchema: (code: string | null | undefined, userId?: string): AnyRecord | undefined =>
    nothingChosen.includes(code) ? undefined : schemaOf(typeOfWork(code, userId)),

  /** Grazing counts too: it is entered by its fields. */
  isFieldActivity(code: string | null | undefined): boolean {
    const { work, onFields } = typeOfWork(code)
    return onFields && work !== 'general'
  },
  isLivestockActivity: (code: string | null | undefined, userId?: string): boolean =>
    typeOfWork(code, userId).work === 'livestock',
  isGeneralActivity: (code: string | null | undefined): boolean => typeOfWork(code).work === 'general',
  isForcedFuelActivity: (code: string | null | undefined): boolean => typeOfWork(code).forcedFuel,
  hasActivitySpecificData: (code: string | null | undefined): boolean => typeOfWork(code).ownSection,
  getAllPlantsActivityTypes: (userId?: string): string[] => codesOf('field', ActivityType.PLANTS, userId),
  getAllAnimalActivityTypes: (userId?: string): string[] =>
    codesOf('livestock', [...ActivityType.ANIMALS, 'work_with_animals'], userId),

  /** Kinds of work that the fuel report counts also without fields. */
  getForced: (userId?: string): Set<string> =>
    new Set(UserActivities.ofUser(userId).flatMap(own => (own.force_include_fuel_report ? own.type_id : []))),
  /** In what the fuel of the farm's own kinds of work is measured. */
  getUnits: (userId?: string): Map<string, string> =>
    new Map(UserActivities.ofUser(userId).flatMap(own => (own.fuel_unit ? [[own.type_id, own.fuel_unit]] : []))),
}
