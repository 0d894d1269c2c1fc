/*
 * Random steps and one law for testing how a farm's fields live through edits of a block's list.
 * Each editing step reads the fields of the listed block, reshapes that list with a small function
 * made from a random share, and saves it through the same server call as the editor. Some steps
 * then undo the edit, and `keeps` names what has to be the same afterwards. All steps share the
 * registry that `begin` fills, so they depend on it having run, and the steps of the registry
 * itself are mixed in with them. The law looks for land that is in two fields at once.
 */
import * as fc from 'fast-check'
import { startOfDay } from '../../core/data/dates.ts'
import { KnownLand, namesOfLand } from '../../fields/data/countedTwice.ts'
import { type Field, Fields, FieldsApi } from '../../fields/data/fields.ts'
import { getFieldsByIddpb } from '../../fields/data/fieldsOnBlock.ts'
import { storedHectares } from '../../fields/data/outlineCheck.ts'
import { currentLand } from '../../fields/data/validity.ts'
import { asUser } from '../../platform/server.ts'
import { type Life, type LifeOfArea, step } from '../../platform/testing.ts'
import { EagriLandAreasApi, type ListedField } from '../data/landBlocks.ts'
import { refreshRegisters } from './codeLists/files.ts'
import { DRAWN_STRIP_SHARE, tomorrow } from './landBlocks/landUnder.ts'
import { beginWithBlock, code, listed, registrySteps, square, takeOtherBlocks } from './lifeOfRegistry.ts'

/** Saves the list as its editor does, once somebody has changed it. */
async function editList(
  life: Life,
  change: (fields: ListedField[]) => ListedField[] | undefined,
  more: { resizedSince?: Date } = {},
): Promise<boolean> {
  // One day serves for reading and for saving, so the server compares `before` with the list of
  // that same day.
  const validIn = life.day(0)
  const { fields: began } = await life.call(getFieldsByIddpb, listed().id, validIn)
  // `change` has to build new rows: `began` is sent too, as the list before the edit, and rows
  // altered in place would make both look alike.
  const fields = change(began)
  // Nothing is saved if the list doesn't suit the change, for example because its fields are too
  // small.
  if (!fields) return false
  const before = { fields: began as object[] as Record<string, unknown>[] }
  await life.call(EagriLandAreasApi.updateFields, { code, square, fields, before, validIn, ...more })
  return true
}

const parts = (share: number) => (fields: ListedField[]) => {
  const [whole, ...others] = fields.toSorted((one, other) => other.size! - one.size!)
  if (!whole || whole.size! < 1) return undefined
  // Only the kept size is rounded, and the part gets the exact rest, so the sum stays. Of 12.5 ha
  // at 0.3, 3.75 stay and 8.75 go to the part.
  const size = Math.round(whole.size! * share * 100) / 100
  // Without an `_id` the row counts as a new field, which begins today.
  const part = { name: `Díl ${whole.name}`, size: whole.size! - size, valid_from: startOfDay(new Date()) }
  return [{ ...whole, size }, ...others, part]
}
/** The first of them gets the land of the second. */
const joined = ([one, other, ...others]: ListedField[]) =>
  one && other && [{ ...one, size: one.size! + other.size! }, ...others]
/** The two largest give land to a new one. */
const third = (share: number) => (fields: ListedField[]) => {
  const [one, other, ...others] = fields.toSorted((one, other) => other.size! - one.size!)
  // The list is sorted by size, so if the second has a hectare, the first has too.
  if (!one || !other || other.size! < 1) return undefined
  const less = [one, other].map(field => ({ ...field, size: Math.round(field.size! * share * 100) / 100 }))
  // The new field gets what both have lost: 10 and 6 ha at 0.8 become 8 and 4.8, which leaves 3.2
  // for it.
  const size = one.size! + other.size! - less[0]!.size - less[1]!.size
  return [...less, ...others, { name: `Třetí ${one.name}`, size, valid_from: startOfDay(new Date()) }]
}
/** The largest gives land to the one after it. */
const less = (share: number) => (fields: ListedField[]) => {
  const [one, other, ...others] = fields.toSorted((one, other) => other.size! - one.size!)
  // Only the giver needs a hectare; the one that receives may be of whatever size.
  if (!one || !other || one.size! < 1) return undefined
  // With 10 and 4 ha at 0.7, the first keeps 7 and the second grows to 7.
  const size = Math.round(one.size! * share * 100) / 100
  return [{ ...one, size }, { ...other, size: other.size! + one.size! - size }, ...others]
}
/** A field that ends today gives land too, but can't be opened again for the rest of the day alone. */
const staying = (change: (fields: ListedField[]) => ListedField[] | undefined) => (fields: ListedField[]) =>
  fields.some(({ valid_to }) => valid_to) ? undefined : change(fields)
const onListed = () => Fields.find({ archived: null, valid_to: null, 'land_area.ZKOD': code }).fetch()
/** Archives what has been made in the list since, and opens again what had ended by that. */
async function takeBack(life: Life, before: readonly Field[]): Promise<void> {
  // Ids tell what has changed: whatever kept its `_id` through the edit is left alone by both
  // loops.
  const now = onListed().map(({ _id }) => _id)
  for (const _id of now.filter(id => !before.some(field => field._id === id)))
    await life.call(FieldsApi.archiveField, { _id })
  // These come back only after their successors are archived, so that both don't stand on the same
  // land. No `valid_to` is passed, as the field is to be open again.
  for (const { _id, valid_from } of before.filter(field => !now.includes(field._id)))
    await life.call(FieldsApi.updateFieldValidity, { _id, valid_from })
}

export const life: LifeOfArea = {
  async begin(life) {
    // crops, fertilisers and products to choose from
    await refreshRegisters()
    // This has to come first: `listed` finds its block in the registry that this fills.
    await beginWithBlock(life)
    const { size } = listed()
    // Months count from 0, so this is the first of January. Beginning well before today gives the
    // fields past seasons that later steps must keep.
    const valid_from = new Date(2024, 0, 1)
    // The loaded list is ignored, and two new fields share all hectares of the block.
    await editList(life, () => [
      { name: 'Niva', size: size - 6, valid_from },
      { name: 'Za humny', size: 6, valid_from },
    ])
    await takeOtherBlocks(life)
  },

  steps: {
    'divide in the list of the block': step({
      given: fc.integer({ min: 2, max: 8 }).map(tenths => tenths / 10),
      keeps: 'past',
      async take(life, share) {
        return (await editList(life, parts(share))) ? `at ${share}` : undefined
      },
    }),
    'divide in the list of the block and take back': step({
      given: fc.integer({ min: 2, max: 8 }).map(tenths => tenths / 10),
      keeps: 'everything',
      async take(life, share) {
        // Read before the edit, as afterwards nothing tells which fields were open.
        const before = onListed()
        if (!(await editList(life, staying(parts(share))))) return undefined
        await takeBack(life, before)
        return `at ${share}`
      },
    }),
    'a new field takes land of two in the list of the block': step({
      given: fc.integer({ min: 2, max: 8 }).map(tenths => tenths / 10),
      keeps: 'past',
      async take(life, share) {
        return (await editList(life, third(share))) ? `of ${share}` : undefined
      },
    }),
    'a new field takes land of two in the list of the block, and that is taken back': step({
      given: fc.integer({ min: 2, max: 8 }).map(tenths => tenths / 10),
      keeps: 'everything',
      async take(life, share) {
        const before = onListed()
        if (!(await editList(life, staying(third(share))))) return undefined
        await takeBack(life, before)
        return `of ${share}`
      },
    }),
    'a field gives land to another in the list of the block': step({
      given: fc.integer({ min: 2, max: 8 }).map(tenths => tenths / 10),
      keeps: 'past',
      async take(life, share) {
        // `resizedSince` says that the hectares are others from today on, so the fields end and go
        // on as new ones. Without it the new sizes would be corrections of the same fields, and
        // change their past too.
        return (await editList(life, less(share), { resizedSince: life.day(0) })) ? `all but ${share}` : undefined
      },
    }),
    'a field gives land to another in the list of the block, and that is taken back': step({
      given: fc.integer({ min: 2, max: 8 }).map(tenths => tenths / 10),
      keeps: 'everything',
      async take(life, share) {
        const before = onListed()
        if (!(await editList(life, staying(less(share)), { resizedSince: life.day(0) }))) return undefined
        await takeBack(life, before)
        return `all but ${share}`
      },
    }),
    'join in the list of the block': step({
      given: fc.constant(0),
      // what was done for a crop that goes on there stands with it in the books, under the name of the joined field
      keeps: ['fields: past harvests', 'crops: economics', 'crops: costs', 'stores: stocks', 'people: hours and pay'],
      async take(life) {
        return (await editList(life, joined)) ? 'the first two' : undefined
      },
    }),
    'join in the list of the block and take back': step({
      given: fc.constant(0),
      keeps: 'everything',
      async take(life) {
        if (!(await editList(life, joined))) return undefined
        // The joined field is the one created last. Its parts are then found by `joined_into`, so
        // no list from before the edit is needed.
        const [made] = Fields.find({ archived: null }, { sort: { created: -1 }, limit: 1 }).fetch()
        await life.call(FieldsApi.archiveField, { _id: made!._id })
        for (const { _id, valid_from } of Fields.find({ joined_into: made!._id }).fetch())
          await life.call(FieldsApi.updateFieldValidity, { _id, valid_from })
        return 'the first two'
      },
    }),
    'save the list of the block as it is': step({
      given: fc.constant(0),
      keeps: 'everything',
      async take(life) {
        // Even an unchanged list is saved, which must leave everything as it was.
        await editList(life, fields => fields)
        return 'all'
      },
    }),
    ...registrySteps,
  },

  laws: {
    'a field that follows the registry has land of no other'(life) {
      const [drawn, following] = [new KnownLand(), new KnownLand()]
      // what ends today makes way for other fields
      const there = () => Fields.find({ $and: [currentLand(tomorrow())], polygon: { $ne: null } }).fetch()
      const fields = asUser(life.farmer.userId, there)
      // Drawn fields are all collected first, and aren't compared with each other: the law is only
      // about those that follow the registry.
      for (const field of fields.filter(({ can_update }) => !can_update)) drawn.add(field)
      for (const { name, polygon, size } of fields.filter(({ can_update }) => can_update)) {
        const land = { polygon: polygon!, size }
        // a block's border may lie a few steps beside the one that was drawn by hand
        const strip = storedHectares(land.polygon) * DRAWN_STRIP_SHARE
        // The allowance for a strip is a share of the following field's own land and holds only
        // towards drawn fields. Between two that follow the registry, whatever `under` finds
        // counts.
        const twice = [...following.under(land), ...drawn.under(land).filter(({ hectares }) => hectares > strip)]
        if (twice.length) throw new Error(`${name} has land that is in others too: ${namesOfLand(twice)}`)
        // Added only after its own check, so a field never meets itself, and each pair of
        // following fields is compared once.
        following.add({ name, polygon, size })
      }
      return Promise.resolve()
    },
  },
}
