import type { MultiPolygon, Polygon } from 'geojson'
import { Failure, owned, ownedWhere, type Selector } from '../../platform/data.ts'
import { type Field, Fields, withoutOutline } from './fieldRecords.ts'
import type { Origins } from './landOrigins.ts'
import { hectaresAtFirst, otherSince } from './pastLand.ts'
import { formerLand } from './relatives.ts'

/** A field, as far as those care who hang something on it. */
export interface Plot {
  _id: string
  /** Hectares. */
  size?: number | undefined
  polygon?: Polygon | MultiPolygon | undefined
}

export interface Ending {
  field: Plot
  /** The last instant of the field, and the first one of what takes its place. */
  at: Date
}
export interface Division extends Ending {
  parts: readonly Plot[]
}
export interface Merger {
  /** All that became one. */
  fields: readonly Plot[]
  made: Plot
  at: Date
}

/** A field is there again in place of what it had become, as after a division that was a mistake. */
export interface Return {
  field: Plot
  /** What had its land last; archived by now. */
  parts: readonly Plot[]
  /** What had it between that and the field: only what was done hangs there still. */
  meanwhile: readonly Plot[]
  /** What all of them were made of: of some land a neighbour has a share. */
  origins: Origins
  /** The last instant that it had before. */
  at: Date
  /** When it was written down that it became others, which may have been later. */
  told: Date
}

/** The hectares of a field were wrong, also in the past. */
export interface Correction {
  field: Field
  /** What it has in place of `field.size`. */
  size: number
  /** Its new outline, where a border was drawn that had been left open. */
  polygon?: Plot['polygon']
  /** Since when, if it had others before: what grows there goes by them, what was harvested before stays. */
  since?: Date | undefined
}

/** The same once it is written, with the field as it stands now: some past days may have kept their hectares. */
export interface Corrected extends Correction {
  now: Field
}

/** Changes a record after `what` has become of its field. `all` are the records that hang there, as they were before. */
type Told<W, D = unknown> = (record: D, what: W, all: readonly D[]) => void

interface Hanging<D> {
  collection: { find(selector: Selector, options: { limit: number }): { fetch(): D[] } }
  /** Where a record names its field: "field_id", or "land_areas.land_area_id" for a list of fields. */
  by: string
  /** Where nobody has as many as `MOST`, or each takes longer to change. */
  most?: Most
  /** The field ends, maybe on a day to come, and nothing takes its place. */
  ended?: Told<Ending, D>
  /** Parts take the field's place: what is done stays with it, what grows or is planned passes to them. */
  divided?: Told<Division, D>
  /** One field takes the place of several. A record that hung on two of them is told once. */
  merged?: Told<Merger, D>
  /** The field takes its place again. A record that hung on two of its parts is told once. */
  returned?: Told<Return, D>
  corrected?: Told<Corrected, D>
  /** The same of several fields at once, for records that hang on many: each is changed once. */
  correctedTogether?: Told<readonly Correction[], D>
  /** The field has other hectares from now on, whether those before were wrong or not. */
  resized?: Told<Correction, D>
}

const everything: Hanging<unknown>[] = []

/**
 * Says what becomes of the records of a collection when the field that they belong to ends, is divided or merged. Each
 * of its living records is handed over, with all of them as they were, in the transaction that changes the field.
 * Archiving a field writes nothing: questions leave out what hangs on archived land, with `onKeptLand`.
 */
export function hangsOnField<D>(hanging: Hanging<D>): void {
  everything.push(hanging as Hanging<unknown>)
}

/** Single records in place of all that hang on the fields. */
interface Entered {
  collection: Hanging<unknown>['collection']
  ids: readonly string[]
}

interface Most {
  records: number
  characters: number
  /** What to do where there are more. */
  refusal: string
}

/**
 * How much may hang on a field that is changed, or on all that become one. Everybody waits while that is done in one transaction. No
 * land has as many in ten years, unless somebody writes them down to that end.
 */
const MOST: Most = { records: 5000, characters: 20_000_000, refusal: 'fields.tooManyRecords' }

function mustBeChangedSoon(found: readonly unknown[], { records, characters, refusal }: Most): void {
  const length = () => found.reduce((sum: number, record) => sum + JSON.stringify(record).length, 0)
  if (found.length > records || length() > characters) throw new Failure(413, refusal)
}

function tell<W>(
  fields: readonly Plot[],
  what: W,
  told: (by: Hanging<unknown>) => Told<W> | undefined,
  entered?: Entered,
): void {
  for (const hanging of everything) {
    const change = told(hanging)
    if (!change || (entered && hanging.collection !== entered.collection)) continue
    // one id at a time: an equality is looked for in the stored text, a list would have every record read
    const places = fields.map(({ _id }) => ({ [hanging.by]: _id }))
    const onThem = ownedWhere({ archived: null, $and: [{ $or: places }] })
    const { most = MOST } = hanging
    const records = hanging.collection.find(onThem, { limit: most.records + 1 }).fetch()
    mustBeChangedSoon(records, most)
    for (const record of records)
      if (!entered || entered.ids.includes((record as Plot)._id)) change(record, what, records)
  }
}

export const fieldEnded = (what: Ending): void => tell([what.field], what, hanging => hanging.ended)

/** The soil stays what it was, whoever has the land. */
function passOnYieldLevel(from: readonly Plot[], to: readonly Plot[]): void {
  const said = { ...owned(from.map(({ _id }) => _id)), yield_level: { $ne: null } }
  const yield_level = Fields.findOne(said, { fields: { yield_level: 1 }, sort: { size: -1 } })?.yield_level
  if (yield_level) Fields.update(owned(to.map(({ _id }) => _id)), { $set: { yield_level } }, { multi: true })
}

/**
 * Whatever is put right on land that was redrawn is put right on all that it has been since, and everybody waits meanwhile. A farm
 * redraws a field once or twice a year at most.
 */
const [MOST_REDRAWN, MOST_FORMER_FIELDS] = [60, 1000]

function mustNotBeRedrawnForever(fields: readonly Plot[]): void {
  const former = formerLand(Fields.find(owned(fields.map(({ _id }) => _id)), withoutOutline).frozen())
  if (former.length > MOST_REDRAWN || former.flat().length > MOST_FORMER_FIELDS)
    throw new Failure(413, 'fields.tooManyRecords')
}

export function fieldDivided(what: Division): void {
  mustNotBeRedrawnForever([what.field])
  passOnYieldLevel([what.field], what.parts)
  tell([what.field], what, hanging => hanging.divided)
}
export function fieldsMerged(what: Merger): void {
  mustNotBeRedrawnForever(what.fields)
  const ids = what.fields.map(({ _id }) => _id)
  passOnYieldLevel(what.fields, [what.made])
  // parts name the field that they were made of; what was joined names what it became, archived or not
  Fields.update(owned(ids), { $set: { joined_into: what.made._id } }, { multi: true })
  tell(what.fields, what, hanging => hanging.merged)
}

/** Records were entered only after their field had become others, and go on with these as if they had been there. */
export const enteredLate = (what: Division | Merger, entered: Entered): void =>
  'made' in what
    ? tell(what.fields, what, hanging => hanging.merged, entered)
    : tell([what.field], what, hanging => hanging.divided, entered)

export const fieldReturned = (what: Return): void =>
  tell([...what.parts, ...what.meanwhile], what, hanging => hanging.returned)

/** What was done before a division stays on as much land of each part as it was, and so on that of its neighbours. */
function keepShare(field: Field): void {
  const began = `parts_began_with.${field._id}`
  Fields.update(
    { ...owned(field.previous_field_id ?? []), [began]: null },
    { $set: { [began]: hectaresAtFirst(field) } },
  )
}

export const fieldResized = (what: Correction): void => tell([what.field], what, hanging => hanging.resized)

export function fieldCorrected(what: Correction): void {
  ownCorrected(what)
  correctedTogether([what])
}

/** The first half of it, where several fields are put right: `correctedTogether` follows with all of them. */
export function ownCorrected(what: Correction): void {
  keepShare(what.field)
  const now = Fields.findOne(owned(what.field._id))
  if (now) tell([what.field], { ...what, since: otherSince(what.field, now), now }, hanging => hanging.corrected)
  fieldResized(what)
}
export function correctedTogether(what: readonly Correction[]): void {
  const fields = what.map(({ field }) => field)
  if (fields.length) tell(fields, what, hanging => hanging.correctedTogether)
}
