/*
 * Answers checkFields by comparing the blocks in force on a day with the fields of that day.
 * Blocks are moved to their version of the day, fields are filed under code and square, and each
 * block gets the sum of its active fields. Blocks whose sum is too far off are mismatches, and
 * active fields whose block isn't among those found are listed apart. Outlines are read late, and
 * only to tell which fields have taken land that a block lacks.
 */
import { BADGE, setBadge } from '../../data/portal/badges.ts'
import { round } from '../../../core/data/numbers.ts'
import { getValidityQuery$or } from '../../../core/data/schemas/defs.ts'
import { addUnder, currentCaller, owned, ownedWhere, type Selector } from '../../../platform/data.ts'
import { answer, inTurns } from '../../../platform/server.ts'
import { dayOf } from '../../../core/data/dates.ts'
import { leastTold, takenOnBlock } from '../../../fields/data/countedTwice.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import { blockOn, fieldOn } from '../../../fields/data/pastLand.ts'
import { EagriLandAreas, EagriLandAreasApi, type FieldsCheck } from '../../data/landBlocks.ts'
import { alive, currentLand } from '../../../fields/data/validity.ts'
import { lostSince, onDay } from './blocksOnDay.ts'

/**
 * Makes a projection: the land 'IDDPB ZKOD' with the own key 'size' gives size, land_area.IDDPB
 * and land_area.ZKOD, each with 1.
 */
const only = (land: string, ...own: string[]) =>
  Object.fromEntries([...own, ...land.split(' ').map(key => `land_area.${key}`)].map(path => [path, 1 as const]))

const OF_BLOCK = only(
  'IDDPB ZKOD CTVEREC VYMERA STAV PLATNOSTOD PLATNOSTDO UZIVATEL.OBCHODNIJMENO district',
  'land_area_hist',
)
const OF_FIELD = only(
  'UZIVATEL.OBCHODNIJMENO IDDPB ZKOD CTVEREC district',
  'size',
  'name',
  'valid_from',
  'valid_to',
  'can_update',
  'parcel.PARCELAVERZE',
  'former_blocks',
)

const EVERYBODY = '-1'
/**
 * A size that is missing or no number counts as 0, so it can't turn a sum into NaN.
 */
const hectares = (size: unknown) => round(Number(size) || 0, 6)
const codeOf = ({ land_area }: Pick<Field, 'land_area'>) => `${land_area?.ZKOD} ${land_area?.CTVEREC}`

/** Blocks that the registry had in force on the day, by their present record or by one of the past. */
function inForce(day: string): Selector {
  const begun = { land_area_hist: { $elemMatch: { PLATNOSTOD: { $lte: day } } } }
  const present = getValidityQuery$or(day).map(({ PLATNOSTOD, PLATNOSTDO }) => ({
    'land_area.PLATNOSTOD': PLATNOSTOD,
    'land_area.PLATNOSTDO': PLATNOSTDO,
  }))
  // A null end matches an open record, also one without the key; any other end must be the day or
  // later.
  const past = [null, { $gte: day }].map(PLATNOSTDO => ({
    $and: [begun, { land_area_hist: { $elemMatch: { PLATNOSTDO } } }],
  }))
  return { $or: [...present, ...past] }
}

answer(EagriLandAreasApi.checkFields, async ({ eagriUserName, validIn }) => {
  currentCaller().unblock()
  const day = dayOf(validIn)
  const user = eagriUserName === EVERYBODY ? {} : { 'land_area.UZIVATEL.OBCHODNIJMENO': eagriUserName }
  // lostSince gets the blocks still alive on that day, so that it can leave out lost ones whose
  // land these already cover. The ids it returns then pass the condition on archived blocks.
  const lost = lostSince(day, ownedWhere({ ...alive, $and: [inForce(day)] }))
  const there = { $or: [alive, { _id: { $in: lost } }] }
  const blocks = EagriLandAreas.find(ownedWhere({ ...user, $and: [there, inForce(day)] }), {
    fields: OF_BLOCK,
  }).map(block => onDay(block, day))
  const codes = new Set(blocks.map(codeOf))
  const all = Fields.find(ownedWhere(alive), { fields: OF_FIELD }).map(field => {
    // These two are fetched for fieldOn and blockOn, which get the whole field, and are left out
    // of the answer.
    const { parcel: _, former_blocks: __, ...then } = fieldOn(field, validIn)
    // a block that only has another code since is known by that
    const land_area = blockOn(field, day)
    // The field moves to its block of that day only if such a block was found; otherwise it keeps
    // the land that fieldOn gave it.
    return codes.has(codeOf({ land_area })) ? { ...then, land_area } : then
  }) as Field[]
  const active = new Set(
    Fields.find(currentLand(validIn), { fields: { _id: 1 } })
      .frozen()
      .map(field => field._id),
  )
  const onBlock = new Map<string, Field[]>()
  for (const field of all) addUnder(onBlock, codeOf(field), field)

  const compared = blocks.map(landArea => {
    const [fields, otherFields]: [Field[], Field[]] = [[], []]
    // Fields that aren't active on the day are shown with the block but don't count in its sum.
    for (const field of onBlock.get(codeOf(landArea)) ?? []) (active.has(field._id) ? fields : otherFields).push(field)
    const fieldsArea = round(
      fields.reduce((sum, { size }) => sum + (typeof size === 'number' ? size : hectares(size)), 0),
      6,
    )
    return { landArea, fields, otherFields, fieldsArea }
  })

  // Here a block is known by its IDDPB, not by the code and square that filed the fields above.
  const known = new Set(blocks.map(block => block.land_area?.IDDPB))
  const counted = all.filter(
    ({ _id, land_area }) =>
      active.has(_id) && (eagriUserName === EVERYBODY || land_area?.UZIVATEL?.OBCHODNIJMENO === eagriUserName),
  )
  const mismatchFields: FieldsCheck['mismatchFields'] = []
  let land: readonly Readonly<Field>[] | undefined
  for await (const block of inTurns(compared)) {
    const { landArea, fields, fieldsArea } = block
    // the registry rounds to ares, as do the fields, and measures its own way
    const size = hectares(landArea.land_area?.VYMERA)
    // Above zero the fields have too much, below it too little: 12.99 on a block of 13.05 gives
    // -0.06. Rounding removes what floating-point subtraction leaves behind.
    const more = round(fieldsArea - size, 4)
    if (Math.abs(more) < leastTold(size)) continue
    // Only a block with too little needs its outline. The outlines of all current fields are read
    // at the first such block and kept for the following ones.
    const polygon = more < 0 && EagriLandAreas.findOne(owned(landArea._id))?.polygon
    if (polygon) land ??= Fields.find(currentLand(validIn), { fields: { name: 1, size: 1, polygon: 1 } }).frozen()
    const own = new Set(fields.map(({ _id }) => _id))
    mismatchFields.push({ ...block, taken: polygon && land ? takenOnBlock(polygon, own, land) : [] })
  }
  const missingLandAreas = counted.filter(({ land_area }) => !known.has(land_area?.IDDPB))
  // The badge needs a check of everybody with at least one block; a clean result for one user name
  // isn't enough.
  if (eagriUserName === EVERYBODY && blocks.length && !mismatchFields.length && !missingLandAreas.length)
    setBadge(currentCaller().userId, BADGE.FIELDS_CHECK_OK)
  return {
    mismatchFields,
    validIn,
    activeFieldsArea: counted.reduce((sum, { size }) => sum + hectares(size), 0),
    activeFieldsCount: counted.length,
    landAreasCount: blocks.length,
    landAreasArea: blocks.reduce((sum, { land_area }) => sum + hectares(land_area?.VYMERA), 0),
    missingLandAreas,
  }
})
