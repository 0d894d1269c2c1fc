import { dayOf } from '../../../../core/data/dates.ts'
import type { Land } from '../../../../core/data/geometry/shapes.ts'
import { freeLand } from '../../../../fields/data/countedTwice.ts'
import { type Field, Fields } from '../../../../fields/data/fields.ts'
import { storedHectares } from '../../../../fields/data/outlineCheck.ts'
import { withPast } from '../../../../fields/data/pastLand.ts'
import type { LandArea, Parcel } from '../../../../fields/data/schemas/fields.ts'
import { alive, overlapping } from '../../../../fields/data/validity.ts'
import { latinise, ownedWhere, same } from '../../../../platform/data.ts'
import { EagriLandAreas } from '../../../data/landBlocks.ts'
import { tomorrow } from '../../landBlocks/landUnder.ts'
import { outlineIn } from '../../landBlocks/outlines.ts'
import { hectaresOf } from './blockRecord.ts'

// What a field has of its block, and how it is called there.

/** A block that is worked as one field is its parcel too, so that work of past years finds the hectares of its time. */
export const parcelOf = (record: LandArea, versions: readonly LandArea[] = [record]): Parcel => ({
  ...(record.IDDPB && { IDPARCELA: record.IDDPB }),
  PARCELAVERZE: versions.map(({ PLATNOSTOD = null, PLATNOSTDO = null, VYMERA = 0 }) => ({
    PARCELAVERZEOD: PLATNOSTOD,
    PARCELAVERZEDO: PLATNOSTDO,
    VYMERA,
  })),
})

/** A field on a part of its block has the hectares of its outline; of the whole one the registry has measured them. */
export function measuredAs(polygon: Land, record: LandArea) {
  const block = outlineIn(record)
  const isWhole = !!block && isAlike(block, polygon)
  return sizedAs(polygon, isWhole ? hectaresOf(record) : storedHectares(polygon), record)
}
const sizedAs = (polygon: Land, size: number, record: LandArea) => ({
  polygon,
  size,
  parcel: parcelOf({ ...record, VYMERA: size }),
})

/** A new field on a part of a block. */
export const fieldOnPart = (polygon: Land, record: LandArea, valid_from: Date) => ({
  land_area: record,
  ...measuredAs(polygon, record),
  can_update: true,
  valid_from,
})

/** To be taken from other land as they are, whatever hectares are told of them. */
export const outlinesOf = (lands: readonly Readonly<{ polygon?: Land | undefined }>[]) =>
  lands.flatMap(({ polygon }) => (polygon ? [{ polygon }] : []))

/** Whether nothing but rounding and threads along the border tells two outlines apart. */
export const isAlike = (one: Land, other: Land): boolean =>
  same(one, other) || (!freeLand(one, [{ polygon: other }]) && !freeLand(other, [{ polygon: one }]))

/** What a field has of its block since that has changed. */
export function partOf(field: Field, left: Land, record: LandArea) {
  const { polygon = left, size = 0, valid_from } = field
  // one that was drawn, or divided on the map, has followed no block before
  const { parcel = parcelOf({ VYMERA: size, PLATNOSTOD: dayOf(valid_from) }) } = field
  const share = isAlike(polygon, left) ? 1 : storedHectares(left) / storedHectares(polygon)
  const part = sizedAs(share === 1 ? polygon : left, Math.round(size * share * 10_000) / 10_000, record)
  return { land_area: record, ...part, parcel: withPast(part.parcel, parcel) }
}

/** A part of a part is called after the whole, and where it is itself. */
function nameOfWhole({ name = '' }: Pick<Field, 'name'>): string {
  const [, whole, ZKOD] = /^(.+) (\S+?)(?: \(\d+\))?$/.exec(name) ?? []
  return whole && EagriLandAreas.findOne(ownedWhere({ 'land_area.ZKOD': ZKOD })) ? whole : name
}

/** A border may move the same way again, and what comes over it has a name of its own each time. */
function freeName(name: string, { _id, land_area }: Partial<Field>): string {
  const beside = { ...alive, _id: { $ne: _id }, 'land_area.IDDPB': land_area?.IDDPB, ...overlapping(tomorrow()) }
  const names = new Set(Fields.find(ownedWhere(beside), { fields: { name: 1 } }).map(field => field.name))
  let free = name
  for (let number = 2; names.has(free); number++) free = `${name} (${number})`
  return free
}

/** A new field is called as people call its block, or after the cadastral district. */
export function calledAs(record: LandArea, nameOfBlock?: string) {
  const { district, ZKOD } = record
  const name = freeName(nameOfBlock ?? `${district?.KUNAZEV ?? ''} ${ZKOD}`.trim(), { land_area: record })
  return { name, name_na: latinise(name) }
}

/** One of several parts is called after its block too, where that is another one. */
export function calledAfter(field: Field, part: Field, parts: readonly Field[]) {
  const { ZKOD } = part.land_area ?? {}
  const isOther = parts.length > 1 && !!ZKOD && ZKOD !== field.land_area?.ZKOD
  const called = isOther ? `${nameOfWhole(field)} ${ZKOD}` : field.name
  const name = called && freeName(called, part)
  return name && { name, name_na: latinise(name) }
}
