// What becomes of a field's groups when parts or a larger field take its place.
import { dayOf } from '../../core/data/dates.ts'
import { owned, same } from '../../platform/data.ts'
import { archiveCrop, type FieldCrop, FieldCrops, growToo } from './cropRecords.ts'
import { onNewLand } from './cropReports.ts'
import { Fields } from './fieldRecords.ts'
import { type FieldsGroup, FieldsGroups, membersEver, withOutlines } from './groupRecords.ts'
import { grownByGroup, sowOnFields } from './grownCrops.ts'
import { hangsOnField, type Plot, type Return } from './hangsOnField.ts'
import { hectaresBack, onFieldBack, onMerged, onOwnParts } from './listedFields.ts'
import { left } from './lateCrops.ts'
import { isDone, keepWhole, hasAllOf } from './passedOn.ts'
import { isOfGroup } from './passedOnCrops.ts'
import { mayBeOtherLand } from './sizeChange.ts'
import { validAt } from './validity.ts'

/** Whether the field has all of the group's crop by an entry of its own, too: that is what it has kept. */
const isEnteredForField = (ofGroup: FieldCrop, { _id: land_area_id, size = 0 }: Plot): boolean =>
  !mayBeOtherLand(size, ofGroup.covered_area ?? size) &&
  FieldCrops.find({ land_area_id, crop_id: ofGroup.crop_id, archived: null })
    .fetch()
    .some(own => hasAllOf(own, ofGroup))

/**
 * A group has one list of fields for all times. New land in it would take the seasons of the old with it, so that keeps
 * what grew there by the group as crops of its own.
 */
function keepSeasons(group: FieldsGroup, fields: readonly Plot[], at: Date): void {
  const crops = FieldCrops.find({ land_areas_group_id: group._id, archived: null, parent_id: null }).fetch()
  for (const field of Fields.find(owned(fields.map(({ _id }) => _id))).fetch())
    for (const crop of crops) {
      const grown = grownByGroup(crop, group, field, dayOf(at))
      if (!grown || isEnteredForField(grown, field)) continue
      const { valid_to, covered_area } = grown
      const own = { land_areas_group_id: undefined, kept_of: crop._id, land_area_id: field._id, covered_area, valid_to }
      const since = onNewLand(grown, field.valid_from)
      // a crop of former years may have been entered only once the field was there
      if (valid_to && valid_to < since.valid_from) continue
      growToo(crop, { ...own, ...since, ...(!isDone(grown, at) && left({ ...grown, ...own, ...since }, at)) })
    }
}

/** A group that is given up leaves to its fields what stands on them, for that was sown; its plans go with it. */
export function leaveToFields({ _id }: FieldsGroup, archived: Date): void {
  const standing = { land_areas_group_id: _id, archived: null, parent_id: null, ...validAt(archived) }
  FieldCrops.find(standing).fetch().forEach(sowOnFields)
}

/**
 * Fields that are there again grow the group's crops as its members. What they had kept of these as crops of their own, when
 * they ended, would count the same land a second time.
 */
function takeSeasonsBack({ _id }: FieldsGroup, { field, told }: Return): void {
  const grown = FieldCrops.find({ land_areas_group_id: _id, archived: null, parent_id: null }).fetch()
  const keptSince = { land_area_id: field._id, created: { $gte: told } }
  for (const crop of FieldCrops.find({ ...keptSince, archived: null, parent_id: null }).fetch())
    if (crop.valid_to && grown.some(ofGroup => isOfGroup(crop, ofGroup))) archiveCrop(crop)
}

type Member = { land_area_id: string; covered_area?: number | undefined }

/**
 * What the group consists of from now on, and before. Changes may be told in another order than they happened: the later
 * ones of the former lists take the new land too. Of the fields that became others the group also notes what it had if that was changed
 * only after that day, so that it has the same of each again once they are back.
 */
function setMembers(
  group: FieldsGroup,
  at: Date,
  changed: (members: Member[]) => Member[],
  ended: readonly Plot[] = [],
): void {
  const bare = (members: Member[]) => members.map(({ land_area_id, covered_area }) => ({ land_area_id, covered_area }))
  const { former = [] } = group
  const before = former.filter(({ until }) => until <= at)
  const after = former.filter(({ until }) => until > at)
  // A and B are divided at one moment: with A the group notes that it had both until then, and with B only what A had become
  const noted = before.filter(({ until }) => same(until, at)).flatMap(each => each.land_areas)
  const notedFields = new Set(noted.map(({ land_area_id }) => land_area_id))
  const onDay = after[0]?.land_areas ?? group.land_areas
  const had = bare(onDay).filter(member => !notedFields.has(member.land_area_id))
  const then = had.length || !noted.length ? [{ until: at, land_areas: had }] : []
  const hectaresOnDay = new Map(onDay.map(member => [member.land_area_id, member.covered_area]))
  const isOther = ({ land_area_id: id, covered_area }: Member) =>
    !hectaresOnDay.has(id) || hectaresOnDay.get(id) !== covered_area
  const ids = new Set(ended.map(({ _id }) => _id))
  const listed = [...after.flatMap(each => each.land_areas), ...group.land_areas]
  const since = listed.filter(member => ids.has(member.land_area_id))
  if (since.some(isOther)) then.push({ until: at, land_areas: bare(since) })
  const members = changed(group.land_areas)
  FieldsGroups.update(group._id, {
    $set: {
      land_areas: withOutlines(members),
      covered_area: FieldsGroups.getGroupCoverage(members),
      former: [...before, ...then, ...after.map(each => ({ ...each, land_areas: bare(changed(each.land_areas)) }))],
    },
  })
}

hangsOnField({
  collection: FieldsGroups,
  by: 'land_areas.land_area_id',
  // each is checked with all of its outlines
  most: { records: 40, characters: 20_000_000, refusal: 'fields.tooManyRecords' },
  divided(group, division) {
    keepSeasons(group, [division.field], division.at)
    setMembers(group, division.at, members => onOwnParts(members, division), [division.field])
  },
  merged(group, merger) {
    keepSeasons(group, merger.fields, merger.at)
    setMembers(group, merger.at, members => onMerged(members, merger), merger.fields)
  },
  returned(group, what) {
    takeSeasonsBack(group, what)
    // by the latest list that names them
    const had = new Map(membersEver(group).map(each => [each.land_area_id, each.covered_area]))
    const isEditedSince = (day: Date) => !!group.former?.some(({ until, edited }) => edited && until > day)
    const before = isEditedSince(what.told) ? undefined : had.get(what.field._id)
    // what somebody had changed on that day had other hectares until then
    const isLatest = (members: readonly Member[]) => members === group.land_areas || !isEditedSince(what.at)
    setMembers(group, what.at, members =>
      onFieldBack(
        members,
        what,
        id => had.get(id),
        counted => hectaresBack(counted, what, isLatest(members) ? before : undefined),
      ),
    )
  },
  correctedTogether(group, corrections) {
    const byField = new Map(corrections.map(correction => [correction.field._id, correction]))
    const right = <M extends Member>(members: readonly M[]) =>
      members.map(member => {
        const correction = byField.get(member.land_area_id)
        return correction ? keepWhole(member, correction) : member
      })
    const land_areas = right(group.land_areas)
    const former = group.former?.map(then => ({ ...then, land_areas: right(then.land_areas) }))
    const covered_area = FieldsGroups.getGroupCoverage(land_areas)
    FieldsGroups.update(group._id, { $set: { land_areas, covered_area, ...(former && { former }) } })
  },
})
