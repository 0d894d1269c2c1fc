import { sortedInCzech } from '../../core/data/czech.ts'
import { currentCaller, owned, ownedWhere, type Selector, t, Users } from '../../platform/data.ts'
import { answer, inTurns } from '../../platform/server.ts'
import { FieldCrops } from '../data/cropRecords.ts'
import { type Field, Fields, FieldsApi, withOutline } from '../data/fields.ts'
import { FieldsSettingsApi } from '../data/fieldsSettings.ts'
import { asList } from '../data/ids.ts'
import { withFormerLand } from '../data/lineage.ts'
import { ownFirms } from '../data/ownFirms.ts'
import { byCode, EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import { alive, currentLand, validAt } from '../data/validity.ts'

const NAMED = { name: 1, size: 1, 'land_area.ZKOD': 1, 'land_area.CTVEREC': 1 } as const
const customers = { ...alive, 'land_area.customer': 1 } as const

answer(FieldsApi.getFieldsForSelect, () => Fields.getSelectOptions().fetch())
answer(FieldsApi.getFieldsByIds, ({ ids }) =>
  Fields.find(owned(ids), { fields: { ...NAMED, valid_from: 1, valid_to: 1 } }).fetch(),
)
answer(FieldsApi.getWaterLengths, ids => Fields.find(owned(asList(ids) ?? []), { fields: { water_length: 1 } }).fetch())
answer(FieldsApi.removeByFilters, filters => Fields.removeByFilters(filters, { _id: currentCaller().userId! }))

const withCrop = (field: Field, day: Date) => ({
  ...withOutline(field),
  fieldCrop: FieldCrops.findOneByLandAreaIdWithGroups(field._id, day, day, currentCaller().userId),
})
answer(FieldsApi.getById, (id, day = new Date()) => {
  const field = Fields.findOne(owned(id))
  return field && withCrop(field, day)
})
// the map asks for a few at a time: looking each one's crop up is far quicker than reading what grows on the whole farm
answer(FieldsApi.getByIds, async (ids, day = new Date()) => {
  const fields: ReturnType<typeof withCrop>[] = []
  for await (const _id of inTurns(new Set(ids)))
    fields.push(...Fields.find(ownedWhere({ _id, ...validAt(day) })).map(field => withCrop(field, day)))
  return fields
})
answer(FieldsApi.getFormerLand, ids => {
  const asked = new Set(ids)
  return [...withFormerLand(ids)].flatMap(([_id, share]) => (asked.has(_id) ? [] : [{ _id, share }]))
})
answer(FieldsApi.getListWithBoundaries, (day = new Date()) =>
  Fields.find(currentLand(day), { fields: { _id: 1 } })
    .frozen()
    .map(field => field._id),
)
answer(FieldsApi.getEagriLandAreaByFieldId, id => {
  const block = Fields.findOne(owned(id), { fields: { land_area: 1 } })?.land_area
  if (!block) return undefined
  const { IDDPB, ZKOD, CTVEREC } = block
  // nobody draws a field along what has left the registry
  const there = (named: Selector) =>
    EagriLandAreas.findOne(ownedWhere({ ...alive, ...named }), { sort: { last_updated: -1 } })
  const byId = IDDPB ? there({ 'land_area.IDDPB': IDDPB }) : undefined
  return byId ?? (ZKOD && CTVEREC ? there(byCode(ZKOD, CTVEREC)) : undefined)
})

answer(FieldsApi.getCustomers, () => {
  const names = Fields.distinct('land_area.UZIVATEL.OBCHODNIJMENO', ownedWhere(customers)) as string[]
  return sortedInCzech([...new Set([...ownFirms().map(firm => firm.name), ...names])], name => name)
})
answer(FieldsApi.getCustomersCid, () => {
  const fields = Fields.find(ownedWhere(customers), { fields: { 'land_area.UZIVATEL': 1 } }).frozen()
  const users = fields.map(field => field.land_area?.UZIVATEL)
  const each = new Map(users.map(user => [user?.IC ?? user?.IDUZIVATELE ?? user?.OBCHODNIJMENO, user]))
  const named = [...each.values()].flatMap(user => {
    const { OBCHODNIJMENO, IC: cid, IDUZIVATELE: id } = user ?? {}
    const name = OBCHODNIJMENO ?? (id && t('eagri.publicLand.unnamed', { id }))
    return name ? { name, cid, ...(!cid && id && { user: id }) } : []
  })
  return sortedInCzech(named, ({ name }) => name)
})
/** Some filters hold the customer's name, others the registration number. */
answer(FieldsApi.getCustomersLandAreas, customer => {
  if (!customer) return []
  const either = { $or: [{ 'land_area.UZIVATEL.OBCHODNIJMENO': customer }, { 'land_area.UZIVATEL.IC': customer }] }
  return Fields.find(ownedWhere(either), { fields: { _id: 1 } })
    .frozen()
    .map(field => field._id)
})

answer(FieldsApi.createDrawnField, field => withOutline(Fields.findOne(FieldsApi.createField.here(field))!))

answer(FieldsSettingsApi.getSettings, () => {
  const profile = Users.findOne(currentCaller().userId)?.profile as { fields?: object } | undefined
  return profile?.fields
})
