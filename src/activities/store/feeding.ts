import { AnimalHelpers, type FeedingCategory, type FeedingDaysAnswer } from '../../core/data/feeding.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { round, writeNumber } from '../../core/data/numbers.ts'
import { Units } from '../../core/data/units.ts'
import { EagriFeedingCategories } from '../../eagri/data/codeLists/codeLists.ts'
import { getAnimals } from '../../fields/data/feedingDays.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { ownedWhere, t } from '../../platform/data.ts'

export interface FeedingOption {
  label: string
  /** Without the number of animals, which the work has of its own. */
  name?: string
  /** Premise, stall and category: "CZ123/4-71". */
  value: string
}
/** The animals of one stall. */
export interface FeedingGroup {
  stallNumber: string
  stall: string
  optgroup: string
  stallName: string | undefined
  premiseNumber: string
  animals: readonly FeedingCategory[]
  options: FeedingOption[]
}

const daily = ({ PrumernyDenniStav }: FeedingCategory) => Number(String(PrumernyDenniStav ?? '').replace(',', '.'))

function groupsOf(answer: FeedingDaysAnswer): FeedingGroup[] {
  return AnimalHelpers.getNormalizedFeedingDaysResponse(answer).flatMap(premise =>
    (premise.Staj ?? []).map(stable => {
      const stall = `${premise.NazevProvozovny ?? ''} - ${premise.RegistracniCislo}/${stable.Staj}`
      const animals = stable.Kategorie ?? []
      return {
        stallNumber: String(stable.Staj),
        stall,
        optgroup: t('packages.ui-vue-store.components.ActivityHelpers.stall') + stall,
        stallName: premise.NazevProvozovny,
        premiseNumber: premise.RegistracniCislo,
        animals,
        options: animals.map(category =>
          category?.attributes
            ? {
                label: `${category.attributes.Popis ?? ''} (${writeNumber(daily(category))} ks)`,
                name: category.attributes.Popis,
                value: AnimalHelpers.getSelectValue(premise, stable, category),
              }
            : { label: '', value: '' },
        ),
      }
    }),
  )
}

export const ActivityHelpers = {
  /** Null after a failure, nothing where no premise has answered. */
  async fetchAndCreateFeedingCategories(from: Date, to: Date): Promise<FeedingGroup[] | null | undefined> {
    try {
      const answers = await getAnimals.call(from, to)
      const found = answers.flatMap(answer => (answer.status === 'fulfilled' ? [answer.value] : []))
      return found.length ? found.flatMap(groupsOf) : undefined
    } catch (failure) {
      console.error(failure)
      return null
    }
  },

  /** How many animals of a category a stall held on a usual day. */
  getAnimalsNumber(
    groups: readonly FeedingGroup[] | null | undefined,
    value: string | null = '0/0-0',
    unit?: string | null,
  ): number | null {
    const [place = '', code] = (value ?? '0/0-0').split('-')
    const [premise, stall] = place.split('/')
    const group = groups?.find(each => each.premiseNumber === premise && each.stallNumber === stall)
    const counted = group?.animals.find(category => category.attributes?.Kod === code)
    const known = EagriFeedingCategories.findOne({ Kod: code ?? '' })
    if (!counted || !known) return null
    const animals = round(daily(counted), 2)
    if (unit !== Units.AU.value) return animals
    return round((animals * (known.PrumernaHmotnost ?? 0)) / Units.AU_VALUE_KG, 2)
  },

  /** What the machine usually takes with this implement, else at this kind of work. */
  getConsumptionPreset(
    machineId: string | null | undefined,
    implementId: string | null | undefined,
    activityType: string | null | undefined,
  ): number | null | undefined {
    const machine = machineId ? Machines.findOne(ownedWhere({ _id: machineId })) : undefined
    if (!Array.isArray(machine?.fuel_cons)) return undefined
    return Fuel.getConsumptionPreset(machine, implementId, activityType) ?? null
  },
}
