/*
 * Drives random changes to a farm's fields, groups and strips through the same API calls that the
 * app offers, and computes figures and a law to check the farm by. A start state is built first.
 * Each step then turns a random number into a present field, group or strip, makes its calls and
 * returns a short text of what it did, or undefined when nothing suited it. The selections at the
 * top query the database anew at each use, so a step sees what the steps before it left behind.
 * Outlines are strips between two meridians, which lets land be divided by longitude alone.
 */
import type { Polygon } from 'geojson'
import * as fc from 'fast-check'
import { endOfDay } from '../../core/data/dates.ts'
import { type Life, type LifeOfArea, step } from '../../platform/testing.ts'
import { FieldBuffers, FieldBuffersApi } from '../data/buffers.ts'
import { cropQuestions } from '../data/fieldCrops.ts'
import { type Field, Fields, FieldsApi, validAt } from '../data/fields.ts'
import { FieldsGroups, FieldsGroupsApi } from '../data/fieldsGroups.ts'
import { storedHectares } from '../data/outlineCheck.ts'
import { isTyped, mayBeOtherLand } from '../data/sizeChange.ts'
import { cropSteps, sow } from './lifeOfCrops.ts'
import { strip } from './testing.ts'

/**
 * Flattens the rings into one list of points and keeps their longitudes, so latitudes play no
 * part. An outline from 15.03 to 15.036 gives [15.03, 15.036]. The cast holds for a simple polygon
 * only, and a field without an outline would throw here, so callers pick from drawn().
 */
const sides = ({ polygon }: Field): [west: number, east: number] => {
  const meridians = (polygon as Polygon).coordinates.flat().map(([longitude = 0]) => longitude)
  return [Math.min(...meridians), Math.max(...meridians)]
}

/** As they lie beside one another, oldest first. */
export const fieldsOf = (): Field[] =>
  Fields.find({ archived: null, valid_to: null }, { sort: { created: 1, name: 1, _id: 1 } }).fetch()
/** Those that can be cut: of the others somebody has typed the hectares. */
const drawn = () => fieldsOf().filter(({ polygon, size }) => polygon && size! >= 2)
/**
 * A function and not a stored list, because an earlier step may have divided, ended or resized
 * what was there.
 */
const typed = () => fieldsOf().filter(isTyped)
/** Of one that was made in the list of its block, which has the outline of that, the map asks first what more hectares mean. */
const isMeasured = ({ polygon, size = 0 }: Field) => !mayBeOtherLand(size, storedHectares(polygon!))
/** Less than what the map asks about. */
const MOVED_SHARE = 0.004
const groups = () => FieldsGroups.find({ archived: null }).fetch()
/**
 * A strip counts only while its field is among the present ones: when the field is ended or
 * archived the strip drops out, though its own record need not have changed.
 */
const strips = () =>
  FieldBuffers.find(
    { archived: null, field_id: { $in: fieldsOf().map(({ _id }) => _id) } },
    { sort: { _id: 1 } },
  ).fetch()

/** Two neighbours in one group, the second maybe in part. */
async function group(life: Life, chosen: number, share: number): Promise<string | undefined> {
  // Neighbours are meant by their place in the list, not on the map: 3 asks for entries 3 and 4.
  // With fewer than two fields to choose from no group is made.
  const [one, other] = [0, 1].map(next => life.pick(fieldsOf(), chosen + next))
  if (!one || !other || one === other) return undefined
  // The first member counts in full and the second by its share: 4 ha with a share of 0.5 are
  // entered as 2 ha.
  const land_areas = [
    { land_area_id: one._id, covered_area: one.size! },
    { land_area_id: other._id, covered_area: other.size! * share },
  ]
  // No _id is passed, so this makes a new group, while the steps that change an existing one pass
  // its _id.
  await life.call(FieldsGroupsApi.createOrUpdateFieldsGroup, { name: 'Hon', land_areas })
  return `${one.name} with ${share} of ${other.name}`
}

/**
 * Drawn before anybody knows how many fields there will be, hence a mere number from 0 to 50 that
 * life.pick resolves when the step runs.
 */
const chosen = fc.nat(50)
/**
 * Tenths from 0.2 to 0.8. Neither 0 nor 1 can come up, so both sides of a cut keep some width.
 */
const share = fc.integer({ min: 2, max: 8 }).map(tenths => tenths / 10)

/**
 * Cuts at a share of the width: a field from 15 to 15.01 with 0.3 is cut at 15.003. Both strips
 * use the same meridian, so no gap or overlap arises between them. The result of the call is
 * handed on, as taking back needs the new fields.
 */
function divide(life: Life, field: Field, part: number) {
  const [west, east] = sides(field)
  const cut = west + (east - west) * part
  return life.call(FieldsApi.createNewFieldsFromPolygons, field._id, [strip(west, cut), strip(cut, east)])
}
/** As the page of the field asks for it: what has its land now goes first. */
async function takeBack(life: Life, field: Field, parts: readonly Field[]) {
  for (const { _id } of parts) await life.call(FieldsApi.archiveField, { _id })
  // Leaving out valid_to is what opens the field again. The field was read before it was divided,
  // so its former beginning is written back.
  await life.call(FieldsApi.updateFieldValidity, { _id: field._id, valid_from: field.valid_from })
}

/**
 * The order inside begin matters, since groups, strips and crops need the _id or the hectares of
 * fields that are stored already. In the steps, keeps says how much of the figures has to survive:
 * everything where a change is undone or nothing really changes, the past where it counts from
 * today. Steps without it promise nothing of the kind.
 */
export const life: LifeOfArea = {
  async begin(life) {
    // Western and eastern meridian of each field. Gaps are left between them, as from 15.01 to
    // 15.012 between Lán and Louka, so no two outlines touch.
    const fields = { Lán: [15, 15.01], Klínek: [15.02, 15.024], Luh: [15.03, 15.036], Louka: [15.012, 15.016] } as const
    for (const [name, [west, east]] of Object.entries(fields))
      await life.call(FieldsApi.createDrawnField, {
        name,
        polygon: strip(west, east),
        valid_from: new Date(2024, 0, 1),
      })
    // grass grows there without being entered
    await life.call(FieldsApi.setLandUse, { _id: Fields.findOne({ name: 'Louka' })!._id, landUse: 'T' })
    // Entered by name and hectares, with no outline passed, unlike the four fields above.
    await life.call(FieldsApi.createField, { name: 'Paseka', size: 6, valid_from: new Date(2024, 0, 1) })
    // Read back from the database because the groups below need the stored hectares, which were
    // never passed for these drawn fields.
    const [lan, klinek, luh] = ['Lán', 'Klínek', 'Luh'].map(name => Fields.findOne({ name })!)
    const flowers = { name: 'Biopás', field_id: lan!._id, width: 12, type: 'shape', active: true }
    // Lies along the western edge of Lán and takes a fiftieth of its width, 0.0002 of 0.01
    // degrees.
    await life.call(FieldBuffersApi.createOrUpdateBuffer, { ...flowers, polygon: strip(15, 15.0002) })
    // Klínek comes in with half of its hectares, so from the start there is a group that holds a
    // field only in part.
    const land_areas = [
      { land_area_id: luh!._id, covered_area: luh!.size! },
      { land_area_id: klinek!._id, covered_area: klinek!.size! / 2 },
    ]
    await life.call(FieldsGroupsApi.createOrUpdateFieldsGroup, { name: 'Hon', land_areas })
    // half of the land has a harvest behind it, which stays as it was whatever is changed today
    for (const { _id } of fieldsOf().filter((_, i) => i % 2 === 0)) await sow(life, { land_area_id: _id }, '97', 2025)
    await sow(life, { land_area_id: lan!._id }, '105', 2026)
    // The group made above is the only one so far, so the first of the list is certain to be that
    // one. Lán is no member of it, so this crop and the one before never share land.
    await sow(life, { land_areas_group_id: groups()[0]!._id }, '260', 2026)
  },

  steps: {
    divide: step({
      given: fc.record({ chosen, share }),
      keeps: 'past',
      async take(life, { chosen, share }) {
        const field = life.pick(drawn(), chosen)
        if (!field) return undefined
        await divide(life, field, share)
        return `${field.name} at ${share}`
      },
    }),
    'divide and take back': step({
      given: fc.record({ chosen, share, part: fc.option(chosen) }),
      keeps: 'everything',
      // Where part is null the field is divided once and taken back. Otherwise one of the new
      // parts is divided too, and that inner division has to be undone first: the part must be
      // whole again before the outer takeBack archives it along with its sibling.
      async take(life, { chosen, share, part }) {
        const field = life.pick(drawn(), chosen)
        if (!field) return undefined
        const parts = await divide(life, field, share)
        const again = part === null ? undefined : life.pick(parts, part)
        if (again) await takeBack(life, again, await divide(life, again, share))
        await takeBack(life, field, parts)
        return `${field.name} at ${share}${again ? `, and ${again.name} in between` : ''}`
      },
    }),
    'less land from today': step({
      given: fc.record({ chosen, share }),
      keeps: 'past',
      async take(life, { chosen, share }) {
        const field = life.pick(drawn(), chosen)
        if (!field) return undefined
        const [west, east] = sides(field)
        // The western edge stays and the eastern one moves in: from 15.03 to 15.036 with a share
        // of 0.5 leaves 15.03 to 15.033.
        const polygon = strip(west, west + (east - west) * share)
        // The day makes this a change from today on, whereas the step below corrects the outline
        // without naming any day.
        await life.call(FieldsApi.reshapeField, { _id: field._id, polygon, since: life.day(0) })
        return `${field.name} times ${share}`
      },
    }),
    'move a corner and put it back': step({
      given: chosen,
      keeps: 'past',
      async take(life, chosen) {
        const field = life.pick(drawn().filter(isMeasured), chosen)
        if (!field) return undefined
        const [west, east] = sides(field)
        // The eastern edge moves in by 0.4 % of the width, for 15 to 15.01 to 15.00996. The second
        // round writes the outline that was read before the first, so the order can't be turned
        // round.
        for (const polygon of [strip(west, east - (east - west) * MOVED_SHARE), field.polygon!])
          await life.call(FieldsApi.updateFieldGeometryPath, { _id: field._id, polygon })
        return field.name
      },
    }),
    'other hectares from today': step({
      given: fc.record({ chosen, share: fc.constantFrom(0.6, 1.5) }),
      keeps: 'past',
      async take(life, { chosen, share }) {
        const field = life.pick(typed(), chosen)
        if (!field) return undefined
        // With a day the new hectares count from today: 6 ha times 1.5 become 9 ha.
        await life.call(FieldsApi.resizeField, { _id: field._id, size: field.size! * share, since: life.day(0) })
        return `${field.name} times ${share}`
      },
    }),
    'correct the hectares': step({
      given: fc.record({ chosen, share: fc.constantFrom(0.9, 1.2) }),
      async take(life, { chosen, share }) {
        const field = life.pick(typed(), chosen)
        if (!field) return undefined
        // Without since no day is named, so this is a correction and not a change from today. That
        // is why the step declares nothing to be kept.
        await life.call(FieldsApi.resizeField, { _id: field._id, size: field.size! * share })
        return `${field.name} times ${share}`
      },
    }),
    'mistype the hectares and correct them': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const field = life.pick(typed(), chosen)
        if (!field) return undefined
        // From 6 ha to 60 and back to 6. The second value is the stored number itself and not a
        // tenth of the wrong one, so no rounding can creep in.
        for (const size of [field.size! * 10, field.size!])
          await life.call(FieldsApi.resizeField, { _id: field._id, size })
        return field.name
      },
    }),
    'end a field': step({
      given: chosen,
      keeps: 'past',
      async take(life, chosen) {
        const field = life.pick(fieldsOf(), chosen)
        // With at least three fields present, two or more remain once this one has ended.
        if (!field || fieldsOf().length < 3) return undefined
        const { _id, valid_from } = field
        // The end falls on the last moment of today, but fieldsOf() drops the field at once,
        // because it asks for fields without any valid_to.
        await life.call(FieldsApi.updateFieldValidity, { _id, valid_from, valid_to: endOfDay(new Date()) })
        return field.name
      },
    }),
    'end a field and open it again': step({
      given: fc.record({ chosen, daysAgo: fc.integer({ min: 0, max: 400 }) }),
      keeps: 'everything',
      async take(life, { chosen, daysAgo }) {
        const field = life.pick(fieldsOf(), chosen)
        const valid_to = endOfDay(life.day(-daysAgo))
        // A field that began after the chosen day is passed over, as its end would come before its
        // beginning. For 0 days ago the end is tonight.
        if (!field || field.valid_from > valid_to) return undefined
        const { _id, valid_from } = field
        await life.call(FieldsApi.updateFieldValidity, { _id, valid_from, valid_to })
        // The same call without valid_to takes the end away again.
        await life.call(FieldsApi.updateFieldValidity, { _id, valid_from })
        return `${field.name}, ${daysAgo} days ago`
      },
    }),
    'archive a field': step({
      given: chosen,
      // its land has never been there, but what was done on it has been done
      keeps: [
        'reports: fertilisers',
        'reports: plant protection',
        'reports: works on land',
        'reports: what each field was given',
        'reports: how long each field took',
        'crops: economics',
        'crops: costs',
      ],
      async take(life, chosen) {
        // land that the registry knows is to be in fields
        const field = life.pick(
          fieldsOf().filter(({ land_area }) => !land_area?.IDDPB),
          chosen,
        )
        if (!field) return undefined
        await life.call(FieldsApi.archiveField, { _id: field._id })
        return field.name
      },
    }),
    'archive a field and restore it': step({
      given: chosen,
      keeps: 'everything',
      // Land known to the registry isn't left out here as it is in the step above, since the field
      // is back by the end.
      async take(life, chosen) {
        const field = life.pick(fieldsOf(), chosen)
        if (!field) return undefined
        await life.call(FieldsApi.archiveField, { _id: field._id })
        await life.call(FieldsApi.unArchiveField, { _id: field._id })
        return field.name
      },
    }),
    'save the name that it has': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const field = life.pick(fieldsOf(), chosen)
        if (!field) return undefined
        await life.call(FieldsApi.updateFieldName, { _id: field._id, name: field.name! })
        return field.name
      },
    }),
    group: step({
      given: fc.record({ chosen, share: fc.constantFrom(1, 1, 0.5) }),
      // As 1 stands twice among the values, a whole second field is drawn about twice as often as
      // a half.
      take: (life, { chosen, share }) => group(life, chosen, share),
    }),
    'group and ungroup': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const grouped = await group(life, chosen, 0.5)
        // The newest group is the one just made. If none was made, this may find an older group or
        // nothing, and the check below keeps that from being removed.
        const [made] = FieldsGroups.find({ archived: null }, { sort: { created: -1 }, limit: 1 }).fetch()
        if (grouped) await life.call(FieldsGroupsApi.removeFieldsGroup, { _id: made!._id })
        return grouped
      },
    }),
    'save the group as it is': step({
      given: chosen,
      keeps: 'everything',
      // Inside, group is the record that was picked and hides the function of that name.
      async take(life, chosen) {
        const group = life.pick(groups(), chosen)
        if (!group) return undefined
        const { _id, name, land_areas } = group
        await life.call(FieldsGroupsApi.createOrUpdateFieldsGroup, { _id, name, land_areas })
        return name
      },
    }),
    'other members': step({
      given: fc.record({ chosen, share: fc.constantFrom(0, 0.5, 1) }),
      // in spring this concerns what is sown already
      keeps: ['fields: past harvests'],
      // One number picks both the group and the field, so the field may be a member already or a
      // new one.
      async take(life, { chosen, share }) {
        const group = life.pick(groups(), chosen)
        const field = life.pick(fieldsOf(), chosen)
        if (!group || !field) return undefined
        const { _id, name, land_areas } = group
        // The field's former entry goes first, or it would be in the group twice. A share of 0
        // then adds nothing, which takes the field out; if it was the sole member, an empty list
        // is sent.
        const others = land_areas.filter(member => member.land_area_id !== field._id)
        const here = share ? [{ land_area_id: field._id, covered_area: field.size! * share }] : []
        await life.call(FieldsGroupsApi.createOrUpdateFieldsGroup, { _id, name, land_areas: [...others, ...here] })
        return `${share} of ${field.name}`
      },
    }),
    'delete a group': step({
      given: chosen,
      keeps: 'past',
      async take(life, chosen) {
        const group = life.pick(groups(), chosen)
        if (!group) return undefined
        await life.call(FieldsGroupsApi.removeFieldsGroup, { _id: group._id })
        return group.name
      },
    }),
    'save a strip as it is': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const strip = life.pick(strips(), chosen)
        if (!strip) return undefined
        // Only these values are sent back, not the whole stored record. The local strip hides the
        // imported function.
        const { _id, name, field_id, polygon, width, type, active } = strip
        await life.call(FieldBuffersApi.createOrUpdateBuffer, { _id, name, field_id, polygon, width, type, active })
        return name
      },
    }),
    ...cropSteps,
  },

  figures: {
    /** As they are now. */
    strips: (_, { to }) =>
      Promise.resolve(to < new Date() ? [] : strips().map(({ name, width, active }) => `${name} ${width} ${active}`)),
    async 'past harvests'(life, { to }) {
      // The year is that of the end of the period or of today, whichever is earlier, and only
      // seasons before it count. A period up to 31 December 2025 gives 2024 alone, since the
      // season of 2025 isn't over before that year is.
      const year = new Date(Math.min(to.getTime(), Date.now())).getFullYear()
      const seasons = [2024, 2025, 2026, 2027].filter(season => season < year)
      const answers = await Promise.all(seasons.map(season => life.call(cropQuestions.coverages, { season })))
      // Sorted, so that the order of the answer makes no difference, and rounded to two places, so
      // that tiny differences of sums seldom do.
      return answers.map(({ crops }) => crops.map(crop => `${crop.crop_name} ${crop.land_area_ha.toFixed(2)}`).sort())
    },
    async 'hectares of crops'(life, { from, to }) {
      const seasons: Record<number, unknown> = {}
      // A season counts once its 31 December has begun by the end of the period: with an end on 30
      // December 2026 the last one is 2025. The limit of 2028 stops the loop for periods that
      // reach far ahead.
      for (let season = from.getFullYear(); new Date(season, 11, 31) <= to && season < 2028; season++) {
        const { crops } = await life.call(cropQuestions.coverages, { season })
        seasons[season] = crops.map(crop => `${crop.crop_name} ${crop.land_area_ha.toFixed(2)}`).sort()
      }
      return seasons
    },
  },

  laws: {
    async 'the farm has as much land as its fields'(life) {
      const fields = await life.call(FieldsApi.getFieldsFiltered, { validIn: new Date() })
      const { allCount, detailed } = await life.call(FieldsApi.getStats, { validIn: new Date() })
      const unfollow = await life.farmer.follow(FieldsApi.PUB.ALL_POLYGON.name, { validIn: new Date() })
      // What the map has received must be read before unfollow(), as it is only sure to be there
      // while the subscription lasts.
      const onMap = life.farmer.all('Orvana.Fields') as Partial<Field>[]
      unfollow()
      const hectares = (all: readonly Partial<Field>[]) => all.reduce((sum, { size = 0 }) => sum + size, 0)
      // Fields with an end still to come belong here too, such as one ended today, so this isn't
      // the same as fieldsOf().
      const own = Fields.find({ archived: null, ...validAt(new Date()) }).fetch()
      const told = [hectares(own), hectares(fields), detailed.land_area_ha, hectares(onMap)]
      // The largest minus the smallest compares all four at once: 10 and 10.005 ha pass, 10 and
      // 10.02 don't. The number of fields is compared as well, because a field without hectares
      // would not show in any sum.
      if (Math.max(...told) - Math.min(...told) > 0.01 || allCount !== fields.length)
        throw new Error(`Own land, list, its sums and map: ${told.join(', ')} ha`)
    },
  },
}
