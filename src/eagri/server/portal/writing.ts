import { AppLogsModel } from '../../data/portal/appLogs.ts'
import { currentCaller, latinise, matcher, ownedWhere, same, t } from '../../../platform/data.ts'
import { startOfDay } from '../../../core/data/dates.ts'
import { FieldCrops } from '../../../fields/data/fieldCrops.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import { EagriLandAreas } from '../../data/landBlocks.ts'
import type { Land } from '../../../core/data/geometry/shapes.ts'
import { soundOutline } from '../../../fields/data/outlineCheck.ts'
import { EagriCrops } from '../../data/codeLists/index.ts'
import type { LandArea, Parcel } from '../../../fields/data/schemas/fields.ts'
import { alive, overlapping } from '../../../fields/data/validity.ts'
import { outlineIn } from '../landBlocks/outlines.ts'
import type { DeclaredCrop, PortalBlock } from './portal.ts'

export interface Choices {
  /** Leaves the farm's fields as they are, and with them their crops. */
  avoidSyncFields?: boolean | undefined
  avoidSyncCrops?: boolean | undefined
  /** Somebody asks for this land by name: what he had archived of it comes back, and it is whose he says. */
  asked?: boolean | undefined
}

const sizeOf = (record: LandArea) => Number(record.VYMERA) || 0

/**
 * The registry may give a block another id with each change, but the place stays known by its square and code: all that the
 * farm has there, fields of the past too, follows the new id.
 */
export function followNewId({ IDDPB, ZKOD, CTVEREC }: LandArea): void {
  if (!IDDPB || !ZKOD || !CTVEREC || EagriLandAreas.findEagriLandAreaByIDDPB(IDDPB)) return
  const here = { 'land_area.ZKOD': ZKOD, 'land_area.CTVEREC': CTVEREC, 'land_area.IDDPB': { $ne: null } }
  const change = { $set: { 'land_area.IDDPB': IDDPB } }
  EagriLandAreas.update(ownedWhere(here), change, { multi: true })
  Fields.update(ownedWhere(here), change, { multi: true })
}

/** Brings the farm's copy of a block, its field and its crops to what the registry says. What is so already stays. */
export function writeBlock(given: PortalBlock, { avoidSyncFields, avoidSyncCrops, asked }: Choices = {}): void {
  const { record } = given
  const outline = outlineIn(record)
  if (!record.IDDPB || !outline) throw new Error(t('eagri.update.log.noOutline'))
  const polygon = soundOutline(outline)
  followNewId(record)
  const block = { ...given, polygon }
  const changes = [writeLandArea(block)]
  if (!avoidSyncFields) {
    const [field, change] = writeField(block, asked)
    changes.push(change)
    if (field && !avoidSyncCrops) changes.push(writeCrops(field, given.crops ?? []))
  }
  const told = changes.filter(Boolean).join(', ')
  AppLogsModel.noteImport(told || t('eagri.update.log.unchanged'), record)
}

type Measured = PortalBlock & { polygon: Land }

function writeLandArea({ record, versions, name, polygon, parcels }: Measured): string {
  const before = EagriLandAreas.findEagriLandAreaByIDDPB(record.IDDPB!)
  const values = {
    land_area: record,
    polygon,
    size: sizeOf(record),
    ...(name && { name }),
    ...(versions && { land_area_hist: [...versions] }),
    ...(parcels && { kn: { PUDNIBLOK: { PREKRYVPARKN: [...parcels] } } }),
  }
  if (!before) {
    EagriLandAreas.insert({ ...values, last_updated: new Date() })
    return t('eagri.update.log.newBlock')
  }
  const current = Object.keys(values).every(key => same(before[key as keyof typeof before], values[key as never]))
  if (current && !before.archived) return ''
  EagriLandAreas.update(before._id, { $set: { ...values, archived: null, last_updated: new Date() } })
  return t('eagri.update.log.changedBlock')
}

/** A block that is worked as one field is its parcel too, so that work of past years finds the hectares of its time. */
const parcelOf = (record: LandArea, versions: readonly LandArea[] = [record]): Parcel => ({
  ...(record.IDDPB && { IDPARCELA: record.IDDPB }),
  PARCELAVERZE: versions.map(({ PLATNOSTOD = null, PLATNOSTDO = null, VYMERA = 0 }) => ({
    PARCELAVERZEOD: PLATNOSTOD,
    PARCELAVERZEDO: PLATNOSTDO,
    VYMERA,
  })),
})

/** The one field that the block is worked as, and what has happened to it. A divided block is the farmer's own doing. */
function writeField({ record, versions, name, polygon }: Measured, asked = false): [Field | undefined, string] {
  const iddpb = record.IDDPB!
  if (asked) {
    const { customer } = record
    const change = customer
      ? { $set: { 'land_area.customer': customer }, $unset: { archived: true } }
      : { $unset: { archived: true, 'land_area.customer': true } }
    Fields.update(ownedWhere({ 'land_area.IDDPB': iddpb }), change, { multi: true })
  }
  const current = Fields.findFieldsByIddpb(iddpb).fetch()
  if (current.length > 1) return [undefined, '']
  // he had fields here, and has ended or archived them himself
  if (!current[0] && Fields.findFieldByIDDPB(iddpb)) return [undefined, t('eagri.update.log.fieldGone')]
  const size = sizeOf(record)
  const parcel = parcelOf(record, versions)
  if (!current[0]) {
    if (Fields.updateOnlyExisting(record.UZIVATEL?.IDUZIVATELE ?? '', currentCaller().userId)) return [undefined, '']
    const called = name ?? `${record.district?.KUNAZEV ?? ''} ${record.ZKOD}`.trim()
    const id = Fields.insert({
      name: called,
      name_na: latinise(called),
      size,
      polygon,
      land_area: record,
      parcel,
      can_update: true,
      valid_from: startOfDay(versions?.[0]?.PLATNOSTOD ?? record.PLATNOSTOD ?? '2004-05-01'),
      last_update: new Date(),
    })
    return [Fields.findOne(id), t('eagri.update.log.newField')]
  }
  const field = Fields.findOne(current[0]._id)!
  const follows = field.can_update === true
  const values = { land_area: record, polygon, size, parcel }
  const differs = Object.entries(values).some(([key, value]) => !same(field[key as keyof typeof values], value))
  if (!follows || !differs) return [field, '']
  Fields.update(field._id, { $set: { ...values, last_update: new Date() } })
  return [field, t('eagri.update.log.changedField')]
}

/**
 * A declared crop is remembered as it came, so that what the farmer has changed since is only overwritten when the
 * declaration itself has changed. Where he has entered a crop of his own, his holds.
 */
function writeCrops(field: Field, declared: readonly DeclaredCrop[]): string {
  let written = 0
  // parts that were made since, and fields that were joined, have the earlier crops with the land that they were
  const since = declared.filter(({ to }) => !to || to >= field.valid_from)
  const grown = since.length ? FieldCrops.find(ownedWhere({ land_area_id: field._id })).fetch() : []
  for (const crop of since) {
    const isInTheWay = matcher({ ...alive, parent_id: null, ...overlapping(crop.from, crop.to) })
    const values = {
      crop_id: crop.crop,
      crop_name: EagriCrops.findOne(crop.crop)?.['lpi:NAZEV'] ?? '...',
      valid_from: crop.from,
      valid_to: crop.to ?? null,
      eagri_crop_record: { ...crop },
    }
    const before = grown.find(({ eagri_crop_record }) => eagri_crop_record?.id === crop.id)
    if (before && same(before.eagri_crop_record, values.eagri_crop_record)) continue
    if (before) FieldCrops.update(before._id, { $set: values })
    else {
      if (grown.some(isInTheWay)) continue
      const id = FieldCrops.insert({ ...values, land_area_id: field._id })
      grown.push(FieldCrops.findOne(id)!)
    }
    written++
  }
  return written ? t('eagri.update.log.crops', { count: written }) : ''
}

/** Blocks that the farm no longer has in the registry leave its list; work that was written down on its fields stays. */
export function archiveLostBlocks(ids: readonly string[], registryUser: string | undefined): void {
  if (!ids.length || !registryUser) return
  const mine = { 'land_area.UZIVATEL.IDUZIVATELE': registryUser, 'land_area.customer': { $ne: 1 } }
  const lost = ownedWhere({ ...alive, ...mine, 'land_area.IDDPB': { $nin: [...ids] } })
  for (const { _id, land_area } of EagriLandAreas.find(lost).fetch()) {
    EagriLandAreas.update(_id, { $set: { archived: new Date() } })
    AppLogsModel.noteImport(t('eagri.update.log.lostBlock'), land_area)
  }
}
