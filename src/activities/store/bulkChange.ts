import { act } from '../../platform/browser.ts'
import { Fuel } from '../../core/data/fuel.ts'
import { keptUnit } from '../../core/data/productUnit.ts'
import { Units } from '../../core/data/units.ts'
import { copy, Failure, t } from '../../platform/data.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { type CardWanted, StoreItemsApi } from '../../stores/data/storeItemsApi.ts'
import { ActivitiesApi, type ActivityDraft } from '../data/activities.ts'
import { sharedOut } from '../data/amountShares.ts'
import type { Said } from '../data/selectedActivities.ts'
import { movedBegin, movedEnd } from '../data/workTime.ts'
import { haveSharedDoses, isFilledIn, isSet, isShared, newTypeOf, saidBefore, torsoOf, workedOf } from './bulkValues.ts'
import type { ActivitiesContext } from './mutations.ts'
import { meant } from './takenOver.ts'
import { type CopiedInput, toSave, type WorkingCopy } from './workingCopy.ts'

type Parts = Readonly<Record<string, number>>
/** The part of each record in them all. */
export interface Shares {
  byArea?: Parts
  byDistance?: Parts
}

const NEW_CARD = StoreItems.CREATE_NEW_STORE_SELECT_VALUE

const cardOf: Readonly<Record<string, readonly [type: string, product: keyof CardWanted]>> = {
  fertilizer: [StoreItems.TYPE.FERTILIZER, 'fertilizer_id'],
  protection: [StoreItems.TYPE.PLANTS_PROTECTION, 'plants_protection_id'],
  crop: [StoreItems.TYPE.CROP, 'crop_id'],
}

/** One card for all the records; the first of them would otherwise make it, and the others wait for its name. */
async function withCard(input: CopiedInput): Promise<CopiedInput> {
  const [cardType, product] = cardOf[input.input_type] ?? []
  if (input.store_item_id !== NEW_CARD || !product) return input
  const query = { [product]: input.input_id ?? '' }
  const options = {
    ...query,
    ...(input.input_name && { name: input.input_name }),
    ...(cardType && { type: cardType }),
    unit: keptUnit(input.dose_unit ?? ''),
  }
  return { ...input, store_item_id: await StoreItemsApi.createStoreIfNoExists.call({ options, query }) }
}

async function fuelCard(card: string | null | undefined): Promise<string | undefined> {
  if (card !== NEW_CARD) return card || undefined
  const query = { type: StoreItems.TYPE.FUEL, fuel: Fuel.TYPE.DIESEL }
  const options = { ...query, name: t('common.fuel.diesel'), unit: Units.L.value }
  return StoreItemsApi.createStoreIfNoExists.call({ options, query })
}

async function inputsOf({ inputs = [], drift_reduction, straw_decomposition }: WorkingCopy) {
  if (!inputs.length) return undefined
  // the form begins with none; another dose takes nobody's better nozzles away
  const saysNozzles = drift_reduction !== Units.DRIFT_REDUCTIONS[0].value
  const ready: CopiedInput[] = []
  for (const input of copy(toSave({ inputs }).inputs ?? []) as CopiedInput[]) ready.push(await withCard(input))
  return {
    inputs: ready,
    ...(typeof straw_decomposition === 'boolean' && { straw_decomposition }),
    // nozzles are asked for where something is sprayed; elsewhere the form's own say nothing
    ...(saysNozzles && ready.some(input => input.input_type === 'protection') && { drift_reduction }),
  }
}

/** Who says only when many works began or ended says nothing of how long each of them took. */
async function otherEnd(id: string, { from_date, to_date }: ActivityDraft): Promise<ActivityDraft> {
  const work = !from_date !== !to_date ? await ActivitiesApi.getById.call(id) : undefined
  const end = work && from_date && movedEnd(work, from_date)
  const begin = work && to_date && movedBegin(work, to_date)
  return { ...(end && { to_date: end }), ...(begin && { from_date: begin }) }
}

interface Asked {
  ids: readonly string[]
  replaceInputs: boolean
  /** Those that were proposals when they were chosen. */
  proposals: readonly string[]
  /** Those known from an earlier attempt hold on. */
  shares: Shares
  /** What the records said when the form was opened. */
  said: ReadonlyMap<string, Said>
}

/** What the form does to each record, which may be repeated; nothing when it was left empty. */
export async function changeOf(
  { state }: ActivitiesContext,
  { ids, replaceInputs, proposals, shares, said }: Asked,
): Promise<((id: string) => Promise<void>) | undefined> {
  const form = copy(state.activity)
  if (!isFilledIn(form)) return undefined
  // to confirm a plan doesn't carry it out
  if (form.user_confirmed && ids.some(id => said.get(id)?.done === false))
    throw new Failure('activities.bulk', 'activities.bulk.plansUnconfirmed')
  const { inputs = [], land_areas: rows = [], fuel = {} } = form
  const worked = workedOf(rows)
  const ask = (km: boolean) =>
    ActivitiesApi.getActivitiesFuelAreaRelativeConsumptions.call({
      ids: [...ids],
      consumed: 1,
      ...(km ? { km } : { land_areas: worked }),
      ...meant(proposals),
    })
  const byArea = async () => (shares.byArea ??= await ask(false))
  const byDistance = async () => (shares.byDistance ??= await ask(true))

  const newType = newTypeOf(form)
  const [activityType = '', secondaryType] = newType.split(' ')
  const litres = isSet(fuel.consumed) ? Number(fuel.consumed) : undefined
  const dosesShared = haveSharedDoses(inputs)
  const parts = dosesShared || isShared(form) ? await byArea() : undefined
  const isForAll = litres !== undefined && fuel.unit === Units.getBulkUnit('L_BULK_ALL').value
  // drives have no land to go by
  const fuelShares = isForAll ? await (rows.length || dosesShared ? byArea() : byDistance()) : undefined
  const fuelParts = fuelShares && sharedOut(litres!, Object.entries(fuelShares))
  const given = await inputsOf(form)
  const card = await fuelCard(fuel.store_item_id)
  await act('activitiesStore/saveWaterLengths', rows)

  const amountOf = (id: string) => {
    if (litres === undefined) return {}
    if (fuelParts) return { consumed: fuelParts.get(id) ?? 0, unit: Units.L.value }
    return { consumed: litres, ...(fuel.unit && { unit: fuel.unit }) }
  }
  return async id => {
    const torso = { ...torsoOf(form, parts?.[id] ?? 1), ...given }
    const isFuelled = litres !== undefined || !!card
    const change = {
      torso,
      land_areas: worked,
      ...(newType && { type: { activityType, ...(secondaryType && { secondaryType }) } }),
      ...(isFuelled && { fuel: { ...amountOf(id), ...(card && { store_item_id: card }) } }),
    }
    const stood = said.get(id)
    await ActivitiesApi.updateActivity.call({
      id,
      ...change,
      torso: { ...torso, ...(await otherEnd(id, torso)) },
      replaceInputs,
      ratio: dosesShared ? (parts?.[id] ?? 1) : 1,
      ...(stood && { before: saidBefore(stood, change, replaceInputs) }),
      ...meant(proposals.includes(id) ? [id] : []),
    })
  }
}
