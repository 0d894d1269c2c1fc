import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import type { ActivityDraft } from '../../data/activities.ts'

type Input = NonNullable<ActivityDraft['inputs']>[number]

/** One pass over a field. */
export interface Pass {
  type: string
  /** Month and day; of a winter crop's autumn the year before its harvest counts. */
  on: readonly [month: number, day: number, yearBefore?: 'autumn']
  /** Hectares an hour, and litres of diesel a hectare. */
  pace: number
  fuel: number
  /** What the machine and its implement are called, as far as the farm has them. */
  machine?: RegExp
  implement?: RegExp
  inputs?: readonly Input[]
  /** Tonnes a hectare of a usual year. */
  yields?: number
  /** Work that is hired takes nothing from the farm's stores. */
  hired?: boolean
  tilling?: number
}

const { HARVESTING, SPRAYING, FERTILIZING, PLANTING, TILLING, CUTTING, TURNING, MTURNING } = ActivityType

/** "0" is the product's own card in the stores, "-1" none. */
const FROM_STORE = '0'
const NO_STORE = '-1'

const fertiliser = (input_id: string, dose: number, dose_unit = 'kg/ha', store_item_id = FROM_STORE): Input => ({
  input_type: 'fertilizer',
  input_id,
  dose,
  dose_unit,
  store_item_id,
  fertilizer: { selected_rules: [] },
})
const spray = (input_id: string, dose: number, targetOrganism: string, store_item_id = FROM_STORE): Input => ({
  input_type: 'protection',
  input_id,
  dose,
  dose_unit: 'l/ha',
  store_item_id,
  protection: { targetOrganism, reason: targetOrganism, selected_rules: [], is_efficient: true },
})
const seed = (input_id: string, input_name: string, dose: number, dose_unit = 'kg/ha'): Input => ({
  input_type: 'crop',
  input_id,
  input_name,
  dose,
  dose_unit,
  store_item_id: FROM_STORE,
})

// entries of the registers
const [LAV, UREA, NPK, MANURE] = ['u3001', 'u3005', 'u3110', 'u1001']
const [GLYPHOSATE, MCPA, METAZACHLOR, TEBUCONAZOLE] = ['u5001', 'u5003', 'u5015', 'u5027']
const [CYHALOTHRIN, CHLORMEQUAT, BENTAZONE, MESOTRIONE] = ['u5041', 'u5050', 'u5025', 'u5022']

const tilled = (kind: number, ...on: Pass['on']): Pass => {
  const deep = kind === 2
  const implement = deep ? /pluh/i : /podmít|kypř|disk|radli/i
  return { type: TILLING, on, pace: deep ? 1.4 : 4.5, fuel: deep ? 21 : 8, implement, tilling: kind }
}
const fertilised = (on: Pass['on'], ...inputs: Input[]): Pass => ({
  type: FERTILIZING,
  on,
  pace: 9,
  fuel: 1.6,
  implement: /hnojiv/i,
  inputs,
})
const sprayed = (on: Pass['on'], ...inputs: Input[]): Pass => ({
  type: SPRAYING,
  on,
  pace: 11,
  fuel: 1.3,
  implement: /postřik/i,
  inputs,
})
const sown = (on: Pass['on'], ...inputs: Input[]): Pass => ({
  type: PLANTING,
  on,
  pace: 3.6,
  fuel: 6.5,
  implement: /secí|seč/i,
  inputs,
})
const harvested = (on: Pass['on'], yields: number): Pass => ({
  type: HARVESTING,
  on,
  pace: 2.8,
  fuel: 16,
  machine: /mlátič|kombajn/i,
  yields,
})
const hired = (pass: Pass): Pass => ({ ...pass, hired: true, fuel: 0 })

const STUBBLE = 1
const PLOUGHING = 2

/**
 * What is done for each crop, by its code in the register. The nitrogen stays below what the action programme allows at
 * the usual yield, and none is spread between November and the middle of February.
 */
export const seasons: Readonly<Record<string, readonly Pass[]>> = {
  // winter wheat: 162 of 170 kg of nitrogen
  105: [
    tilled(STUBBLE, 8, 18, 'autumn'),
    tilled(PLOUGHING, 9, 10, 'autumn'),
    sown([10, 1, 'autumn'], seed('105', 'Pšenice ozimá', 190)),
    fertilised([3, 4], fertiliser(LAV, 250)),
    sprayed(
      [4, 8],
      spray(MCPA, 1.2, 'plevele dvouděložné jednoleté'),
      spray(CHLORMEQUAT, 1.5, 'zvýšení odolnosti proti poléhání'),
    ),
    fertilised([4, 14], fertiliser(LAV, 200)),
    fertilised([5, 12], fertiliser(LAV, 150)),
    sprayed([5, 30], spray(TEBUCONAZOLE, 1, 'fuzariózy klasů')),
    harvested([8, 1], 7.1),
  ],
  // winter barley: 108 of 130 kg
  97: [
    tilled(PLOUGHING, 9, 22, 'autumn'), // maize stood there until the middle of September
    sown([10, 1, 'autumn'], seed('97', 'Ječmen ozimý', 170)),
    fertilised([3, 8], fertiliser(LAV, 250)),
    sprayed([4, 6], spray(MCPA, 1.2, 'plevele dvouděložné jednoleté')),
    fertilised([4, 18], fertiliser(LAV, 150)),
    harvested([7, 8], 6.3),
  ],
  // spring barley: 84 of 90 kg
  96: [
    tilled(STUBBLE, 9, 2, 'autumn'),
    tilled(PLOUGHING, 10, 20, 'autumn'),
    fertilised([3, 16], fertiliser(NPK, 200)),
    sown([3, 22], seed('96', 'Ječmen jarní', 180)),
    fertilised([4, 20], fertiliser(LAV, 200)),
    sprayed([5, 6], spray(MCPA, 1, 'plevele dvouděložné jednoleté'), spray(CYHALOTHRIN, 0.15, 'kohoutek')),
    harvested([7, 24], 5.4),
  ],
  // peas feed themselves but for a little to begin with
  417: [
    tilled(STUBBLE, 9, 4, 'autumn'),
    tilled(PLOUGHING, 10, 26, 'autumn'),
    fertilised([3, 14], fertiliser(NPK, 150)),
    sown([3, 20], seed('417', 'Hrách', 230)),
    hired(sprayed([4, 28], spray(BENTAZONE, 2, 'plevele dvouděložné jednoleté', NO_STORE))),
    harvested([7, 20], 3.2),
  ],
  // rape: 189 of 230 kg
  260: [
    tilled(STUBBLE, 8, 4, 'autumn'),
    sown([8, 20, 'autumn'], seed('260', 'Řepka ozimá', 0.35, 'VJ')),
    sprayed([8, 25, 'autumn'], spray(METAZACHLOR, 1.5, 'heřmánkovec nevonný')),
    fertilised([3, 1], fertiliser(LAV, 300)),
    fertilised([3, 26], fertiliser(LAV, 400)),
    sprayed([4, 16], spray(CYHALOTHRIN, 0.15, 'blýskáček řepkový'), spray(TEBUCONAZOLE, 1, 'fomová hniloba')),
    harvested([7, 16], 3.4),
  ],
  // maize for silage: manure, of whose nitrogen 60 kg count, and 115 kg of the 190
  433: [
    tilled(STUBBLE, 8, 28, 'autumn'),
    {
      type: FERTILIZING,
      on: [10, 4, 'autumn'],
      pace: 1.8,
      fuel: 9,
      implement: /hnoje/i,
      inputs: [fertiliser(MANURE, 30, 't/ha', NO_STORE)],
    },
    tilled(PLOUGHING, 10, 8, 'autumn'),
    sprayed([4, 4], spray(GLYPHOSATE, 3, 'plevele vytrvalé')),
    fertilised([4, 20], fertiliser(UREA, 250)),
    sown([4, 26], seed('433', 'Kukuřice na siláž', 1.8, 'VJ')),
    hired(sprayed([5, 24], spray(MESOTRIONE, 1.2, 'plevele dvouděložné jednoleté', NO_STORE))),
    hired({ ...harvested([9, 14], 41), pace: 3.2 }),
  ],
  // meadows: two cuts of hay; small ones are grazed
  426: [
    { type: CUTTING, on: [5, 28], pace: 3.5, fuel: 5, implement: /žací|seka/i },
    { type: TURNING, on: [5, 30], pace: 6, fuel: 2.4, implement: /obrace/i },
    { type: MTURNING, on: [5, 31], pace: 5.5, fuel: 2.6, implement: /shrnova/i },
    { type: CUTTING, on: [8, 10], pace: 3.5, fuel: 5, implement: /žací|seka/i },
    { type: MTURNING, on: [8, 13], pace: 5.5, fuel: 2.6, implement: /shrnova/i },
  ],
}
