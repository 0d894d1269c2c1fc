/*
 * Stops a change to a block's fields when its list is no longer the one the change began from. The
 * failure carries the present list, words for what became of each field and, where a field can
 * tell it, who did it. Differing entries of the old list are looked up again, because their stored
 * records show whether they were joined, divided, ended or merely changed.
 */
import { type ChangedMeanwhile, Failure, owned, ownedWhere, same, t, unchangedSince } from '../../../platform/data.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import { listedOnBlock } from '../../../fields/data/fieldsOnBlock.ts'
import type { ListedField } from '../../data/landBlocks.ts'

/** The whole list is one value: who renames a field that a colleague has divided meanwhile must see its parts. */
export function mustBeUnchanged(
  iddpb: string | undefined,
  day: Date,
  began: readonly ListedField[],
  wanted: readonly ListedField[],
): void {
  const now = iddpb ? listedOnBlock(iddpb, day) : []
  // A list that already is as wanted passes too, so the same change sent twice does no harm.
  if (same(now, began) || same(now, wanted)) return
  const changed = began.filter(field => !now.some(other => same(other, field)))
  const known = new Map(
    Fields.find(owned(changed.flatMap(({ _id }) => _id ?? [])))
      .fetch()
      .map(field => [field._id, field]),
  )
  const added = now.filter(({ _id }) => !began.some(field => field._id === _id))
  // New fields are named only if no earlier one changed: when A has become B and C, the message
  // speaks of A.
  const what = changed.length
    ? changed.map(({ _id = '', name }) => becameOf(known.get(_id), name))
    : added.map(({ name }) => t('fields.blocks.isNew', { name }))
  const who = changed.map(field => changerOf(known.get(field._id ?? ''), field)).find(name => name !== undefined)
  const details: ChangedMeanwhile & { what: string } = {
    fields: ['fields'],
    now: { fields: now },
    what: what.join(', '),
    ...(who && { who }),
  }
  throw new Failure('common.changedMeanwhile', undefined, details)
}

/**
 * A field that can't be found counts as over, like one archived or given an end. Joining is asked
 * first, then whether another field names this one as its predecessor; what remains is simply
 * gone.
 */
function becameOf(field: Field | undefined, name = field?.name): string {
  const isOver = !field || !!field.archived || !!field.valid_to
  if (isOver && field?.joined_into) return t('fields.blocks.isJoined', { name })
  if (isOver && Fields.findOne(ownedWhere({ previous_field_id: field?._id })))
    return t('fields.blocks.isDivided', { name })
  return t(isOver ? 'fields.blocks.isGone' : 'fields.blocks.isChanged', { name })
}

/** Who changed what is remembered by the field, not by its block. */
function changerOf(field: Field | undefined, began: ListedField): string | undefined {
  try {
    // The nulls stand first so that values of the earlier list replace them; where that list told
    // of no end, an end set since counts as a change.
    if (field) unchangedSince(field, { archived: null, valid_to: null, ...began })
  } catch (failure) {
    return ((failure as Failure).details as ChangedMeanwhile).who
  }
  return undefined
}
