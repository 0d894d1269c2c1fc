import { textTable } from '../../platform/data.ts'
import { type Dated, largest, asList, type OneOrMany, type Overlapping, validOn } from './registry.ts'
import { type NamedLimits, type NitroAnswers, Nitro2016Data } from './tables/nitrateLimits.ts'

export type { NitroAnswers } from './tables/nitrateLimits.ts'
export type YieldLevel = 1 | 2 | 3
export const yieldLevels: readonly YieldLevel[] = [1, 2, 3]

const { appendix3tab4, appendix3tab5, appendix3tab6, appendix3tab1getYieldLevelByBpejCode } = Nitro2016Data

const PERMANENT_GRASSLAND = 'T'
const GRASSLAND_LIMIT = 160

/** Which answer decides for which crop. */
const askedFor = new Map<string, keyof NitroAnswers>([
  ['105', 'q_105_108'],
  ['108', 'q_105_108'],
  ['96', 'q_96'],
  ['1', 'q_1_430'],
  ['430', 'q_1_430'],
])

function findNitroLimitInAppendix3tab4(cropId: string, nitro: NitroAnswers = {}): NamedLimits | undefined {
  const question = askedFor.get(cropId)
  return appendix3tab4.find(
    row => row.crop_ids.includes(cropId) && (!question || row[question] === (nitro[question] ?? false)),
  )
}

const holding =
  <Row extends { crop_ids: readonly string[] }>(rows: readonly Row[]) =>
  (cropId: string) =>
    rows.find(row => row.crop_ids.includes(cropId))
const findNitroLimitRecordInAppendix3tab5 = holding(appendix3tab5)
const findNitroLimitRecordInAppendix3tab6 = holding(appendix3tab6)

/** Kilograms of nitrogen that a hectare of the crop may get, where the law limits them. */
function findNitroLimit(
  cropId: string,
  nitro: NitroAnswers | null = {},
  yieldLevel?: YieldLevel,
  landUse = 'R',
): number | undefined {
  if (landUse === PERMANENT_GRASSLAND) return GRASSLAND_LIMIT
  const atLevel = yieldLevel && (`limit_${yieldLevel}` as const)
  return (
    (atLevel && findNitroLimitInAppendix3tab4(cropId, nitro ?? {})?.[atLevel]) ??
    findNitroLimitRecordInAppendix3tab5(cropId)?.limit ??
    (atLevel && findNitroLimitRecordInAppendix3tab6(cropId)?.[atLevel])
  )
}

interface YieldRecord extends Dated, Overlapping {
  VYNOSHLADINAKOD?: string | number | null
}
interface SoilRecord extends Dated, Overlapping {
  BPEJKOD?: string | null
}
interface FieldOnLand {
  /** As the farmer says it. */
  yield_level?: number | undefined
  land_area?: { VYNOSHLADINA?: OneOrMany<YieldRecord>; BPEJ?: OneOrMany<SoilRecord> } | null
}

/** What the registry says of the field's land on that day, or of its soil; where it says nothing, the farmer's word. */
function getYieldLevel(field: FieldOnLand | null | undefined, date: Date | string): YieldLevel | undefined {
  const records = asList(field?.land_area?.VYNOSHLADINA)
  if (!records.length) return yieldLevels.find(level => level === field?.yield_level)
  const level = Number(largest(records.filter(record => validOn(record, date)))?.VYNOSHLADINAKOD)
  if (level === 1 || level === 2 || level === 3) return level
  const soil = largest(asList(field?.land_area?.BPEJ).filter(record => validOn(record, date)))
  return appendix3tab1getYieldLevelByBpejCode(soil?.BPEJKOD)
}

const ruleGroups = ['m', 'n', 'p', 'q', 'o', 'r']
const ruleGroupName = textTable('packages.farm-lib.Nitro2016.rulesGroupNames.', ruleGroups)

/** The group that a measure's code, such as "M1", belongs to. */
function getNitroRuleGroupName(code: string): string {
  const letter = code.charAt(0).toLowerCase()
  return ruleGroups.includes(letter) ? ruleGroupName(letter) : '...'
}

/** The nitrate rules that hold in vulnerable zones. */
export const Nitro2016 = {
  findNitroLimit,
  findNitroLimitInAppendix3tab4,
  findNitroLimitRecordInAppendix3tab5,
  findNitroLimitRecordInAppendix3tab6,
  getYieldLevel,
  getNitroRuleGroupName,
}
