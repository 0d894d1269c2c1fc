import type { Module, MutationTree } from 'vuex'
import { getName } from '../../core/data/fieldNames.ts'
import { endOfDay } from '../../core/data/dates.ts'
import { EagriCropsApi } from '../../eagri/data/codeLists/crops.ts'
import { type FieldCrop, FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import { answered, latest, type ModuleContext, put, stillRevocable } from '../../platform/browser.ts'
import { Failure, t, textTable } from '../../platform/data.ts'
import { ClientStorage } from '../../shell/offers.ts'
import { feedback, feedbackWithUndo } from '../../widgets/offers.ts'
import { type BulkEditItem, keyOf, periodAfterFormer, periodOf } from '../data/cells.ts'
import type { SeasonFilters } from '../data/cropFilters.ts'
import { type ChangedCrop, CropPlanApi, type FollowingCrop, PORTION, type SentCrop } from '../data/cropPlan.ts'
import { givenGetters } from './given.ts'
import { asSeen, changeOf, type EditedCrop, following, sownBy, wholeCrop } from '../data/edits.ts'
import { clashesAmong, endBefore } from '../data/clashes.ts'
import { nameAmong } from '../data/likelyCrops.ts'
import { isSownFor } from '../data/season.ts'

export interface OverlayEntry {
  item: BulkEditItem
  /** Its place among the examined ones. */
  index: number
  /** What grows there already; nothing where two of the examined ones clash. */
  overlay?: FieldCrop
  /** When the examined one would begin. */
  begins: Date
}
interface CropOption {
  label: string
  value: string
  /** Number of its group in the crop register. */
  group: string
}
const state = () => ({
  bulkEditItems: new Map<string, BulkEditItem>(),
  /** Seasons that were ticked as a whole. */
  bulkEditYears: new Map<number, boolean>(),
  cropOptions: [] as readonly CropOption[],
  savingBulkEdit: false,
  removingBulkEdit: false,
  checkingOverlays: false,
  fieldsWithOverlays: [] as readonly OverlayEntry[],
  saving: false,
  removing: false,
})
export type CropsState = ReturnType<typeof state>

/** What most farms grow leads the list. */
const PREFERRED = new Set(
  '1 420 421 430 260 261 99 373 374 96 97 98 100 101 111 112 104 105 106 107 108 114'.split(' '),
)
const told = textTable('packages.ui-vue-store.components.cropsStore.feedbacks.', [
  'cropSaved',
  'cropDeleted',
  'cropsDeleted',
  'overlaysNotChecked',
])

/** The map remembers fields with their crops. */
const forget = (crops: readonly { land_area_id?: string | null | undefined }[]): void => {
  // a group's crop grows on fields that nobody counts here
  if (crops.some(crop => !crop.land_area_id)) ClientStorage.clear('CACHE')
  else for (const { land_area_id } of crops) void ClientStorage.clearByPattern('CACHE', land_area_id!)
}

/** So many fields a failure names. */
const NAMED = 5

/** Sends the work in portions and gives back the items that were refused; fails with how many these were, and why. */
async function inPortions<T>(
  items: readonly BulkEditItem[],
  of: (item: BulkEditItem) => T,
  send: (portion: T[]) => Promise<(string | null)[]>,
  done: (finished: BulkEditItem[]) => void,
): Promise<void> {
  const begin = stillRevocable()
  let failed = 0
  let why = ''
  const names = new Set<string>()
  for (let at = 0; at < items.length; at += PORTION) {
    const portion = items.slice(at, at + PORTION)
    const refusals = await begin(() => send(portion.map(of)))
    done(portion.filter((_, i) => refusals[i] === null))
    failed += refusals.filter(refusal => refusal !== null).length
    portion.forEach(({ landArea }, i) => refusals[i] !== null && names.add(getName(landArea, true)))
    why ||= refusals.find(refusal => refusal !== null) ?? ''
  }
  if (!failed) return
  const fields = [...names].slice(0, NAMED).join(', ') + (names.size > NAMED ? '…' : '')
  throw new Failure(400, t('crops.someFailed', { failed, count: items.length, fields, why: t(why) }))
}

const checking = latest()

const mutations = {
  setBulkEditItems: put('bulkEditItems'),
  setBulkEditYears: put('bulkEditYears'),
  setCropOptions: put('cropOptions'),
  setSavingBulkEdit: put('savingBulkEdit'),
  setSaving: put('saving'),
  setCheckingOverlays: put('checkingOverlays'),
  setFieldsWithOverlays: put('fieldsWithOverlays'),
  setRemovingBulkEdit: put('removingBulkEdit'),
  setRemoving: put('removing'),
} satisfies MutationTree<CropsState>
type Context = ModuleContext<CropsState, typeof mutations>

/** What is done isn't ticked any more; ticks that came meanwhile stay. */
function finish({ commit, state: now }: Context, items: readonly BulkEditItem[]): void {
  const done = new Set(items.map(keyOf))
  const left = new Map([...now.bulkEditItems].filter(([key]) => !done.has(key)))
  commit('setBulkEditItems', left)
  // what was refused is still ticked with its season
  if (!left.size) commit('setBulkEditYears', new Map())
  forget(items.map(({ fieldCrop, landArea }) => fieldCrop ?? { land_area_id: landArea._id }))
}

/** Which crops are to grow, and from when to when. */
export interface OverlapQuestion {
  items: readonly BulkEditItem[]
  /** They are to grow on all of its fields. */
  groupId?: string | undefined
  usingYear: boolean
  /** Which crop is chosen for all of them. */
  cropId?: string | undefined
  validFrom?: Date | null | undefined
  validTo?: Date | null | undefined
}

const cropsStore = {
  state,
  getters: givenGetters,
  mutations,
  actions: {
    async loadCropOptions({ commit }: Context) {
      const crops = (await answered(EagriCropsApi.getCrops.call()))?.answer
      if (!crops) return
      const options = crops.map(crop => ({
        label: crop['lpi:NAZEV'] ?? '',
        value: crop._id,
        group: crop['lpi:IDSKUPPLODIN'],
      }))
      const isPreferred = ({ value }: CropOption) => PREFERRED.has(value)
      commit('setCropOptions', [...options.filter(isPreferred), ...options.filter(option => !isPreferred(option))])
    },

    /** Fails if the server refuses, so that whoever asked can keep what was typed. */
    async saveItem({ commit, state: { cropOptions } }: Context, crop: SentCrop | FollowingCrop) {
      commit('setSaving', true)
      try {
        if ('follows' in crop) await CropPlanApi.follow.call(crop)
        else {
          // the page has to name it as long as it waits for a signal
          const label = nameAmong(cropOptions, crop.crop_id)
          await FieldCropsApi.createOrUpdateFieldsCrop.call({
            ...crop,
            ...(label && { crop_name: label }),
            alone: true,
          })
        }
      } finally {
        commit('setSaving', false)
      }
      forget([crop])
      feedback(told('cropSaved'))
    },
    async removeItem({ commit }: Context, crop: Pick<FieldCrop, '_id' | 'land_area_id'>) {
      commit('setRemoving', true)
      try {
        await FieldCropsApi.removeFieldsCrop.call({ _id: crop._id })
      } finally {
        commit('setRemoving', false)
      }
      forget([crop])
      feedbackWithUndo(told('cropDeleted'), async () => {
        const [refusal] = await CropPlanApi.putBack.call([crop._id])
        if (refusal) throw new Failure(400, refusal)
        forget([crop])
        feedback('crops.returned')
      })
    },

    /** Cells that the server refuses stay ticked, and the failure says how many there are. */
    async saveItems(
      context: Context,
      { items, editedItem, usingYear }: { items: readonly BulkEditItem[]; editedItem: EditedCrop; usingYear: boolean },
    ) {
      type Sent = SentCrop | ChangedCrop | FollowingCrop
      const named = { ...editedItem, crop_name: nameAmong(context.state.cropOptions, editedItem.crop_id) }
      const cropOf = (item: BulkEditItem): Sent => {
        const { fieldCrop } = item
        const after = periodAfterFormer(item, named, usingYear)
        if (fieldCrop && after) return following(fieldCrop, editedItem, after, { crop_id: fieldCrop.crop_id })
        const period = periodOf(item, editedItem, usingYear) as Pick<FieldCrop, 'valid_from' | 'valid_to'>
        if (fieldCrop) return changeOf(fieldCrop, editedItem, period)
        return { ...wholeCrop(sownBy(editedItem, undefined), period), land_area_id: item.landArea._id }
      }
      context.commit('setSavingBulkEdit', true)
      try {
        const sent = (portion: Sent[]) => CropPlanApi.save.call(portion)
        await inPortions(items, cropOf, sent, finished => finish(context, finished))
        feedback('crops.saved')
      } finally {
        context.commit('setSavingBulkEdit', false)
      }
    },
    /** The same cells with their crops as they are stored by now; what is ticked follows. */
    async lookAgain({ commit, state: now }: Context, items: readonly BulkEditItem[]): Promise<readonly BulkEditItem[]> {
      const fields = items.map(({ landArea }) => landArea._id)
      const seasons = [...new Set(items.map(({ year }) => year))]
      const grown = await answered(Promise.all(seasons.map(year => CropPlanApi.ofSeason.call(fields, year))))
      const crops = new Map(grown?.answer.flat().map(({ fieldCrop }) => [fieldCrop._id, fieldCrop]))
      const seen = (item: BulkEditItem) => {
        const { fieldCrop } = item
        return fieldCrop ? { ...item, fieldCrop: crops.get(fieldCrop._id) ?? fieldCrop } : item
      }
      commit('setBulkEditItems', new Map([...now.bulkEditItems].map(([key, item]) => [key, seen(item)])))
      return items.map(seen)
    },
    /**
     * A group's crop goes on growing on all of its fields; it is removed with the group's own dialog. Whoever tries once more
     * hands over what was `removed` by then.
     */
    async removeItems(
      context: Context,
      {
        items,
        removed = [],
        returned,
      }: { items: readonly BulkEditItem[]; removed?: BulkEditItem[]; returned?: (() => void) | undefined },
    ) {
      const gone = new Set(removed.map(keyOf))
      const crops = items.filter(item => item.fieldCrop?.land_area_id && !gone.has(keyOf(item)))
      const ofGroups = items.filter(({ fieldCrop }) => fieldCrop && !fieldCrop.land_area_id).length
      const idOf = ({ fieldCrop }: BulkEditItem) => fieldCrop!._id
      const undo = async () => {
        try {
          // the last one first: another may have stood beside it
          await inPortions([...removed].reverse(), idOf, CropPlanApi.putBack.call, back =>
            forget(back.map(each => each.fieldCrop!)),
          )
          feedback('crops.returned')
        } finally {
          returned?.()
        }
      }
      context.commit('setRemovingBulkEdit', true)
      try {
        const send = (portion: FieldCrop[]) =>
          CropPlanApi.remove.call(
            portion.map(({ _id }) => _id),
            portion.map(asSeen),
          )
        await inPortions(
          crops,
          ({ fieldCrop }) => fieldCrop!,
          send,
          finished => {
            finish(context, finished)
            removed.push(...finished)
          },
        )
        if (ofGroups) feedback(t('crops.groupsStay', { count: ofGroups }), 6000)
        else feedbackWithUndo(told('cropsDeleted'), undo)
      } finally {
        context.commit('setRemovingBulkEdit', false)
      }
    },
    /** Ends crops that hold up others, each before these begin. */
    async endFormer(_: Context, clashes: readonly OverlayEntry[]) {
      const ends = clashes.flatMap(({ overlay, begins }) =>
        overlay ? [{ crop: overlay, valid_to: endOfDay(endBefore(overlay, begins)) }] : [],
      )
      const send = async (valid_to: (end: (typeof ends)[number]) => Date | null) => {
        for (let at = 0; at < ends.length; at += PORTION) {
          const portion = ends.slice(at, at + PORTION)
          const changes = portion.map(end => ({ _id: end.crop._id, said: {}, valid_to: valid_to(end), before: {} }))
          const why = (await CropPlanApi.save.call(changes)).find(refusal => refusal !== null)
          if (why) throw new Failure(400, why)
        }
        forget(ends.map(({ crop }) => crop))
      }
      await send(end => end.valid_to)
      feedbackWithUndo('crops.ended', () => send(({ crop }) => crop.valid_to ?? null), {
        names: [...new Set(ends.map(({ crop }) => crop.crop_name))].join(', '),
      })
    },
    /** Finds cells whose crop would grow beside another one of the same field. */
    async checkOverlays({ commit, state: now }: Context, { items, groupId, usingYear, ...edited }: OverlapQuestion) {
      const { cropId: crop_id, validFrom: valid_from, validTo: valid_to } = edited
      const period = { crop_id, crop_name: nameAmong(now.cropOptions, crop_id), valid_from, valid_to }
      const isMoved = edited.validFrom || edited.validTo
      const asked = items.flatMap((item, index) => {
        const { valid_from, valid_to } = periodAfterFormer(item, period, usingYear) ?? periodOf(item, period, usingYear)
        return valid_from && (isMoved || item.fieldCrop) ? [{ item, index, valid_from, valid_to }] : []
      })
      commit('setCheckingOverlays', asked.length > 0)
      if (!asked.length) {
        checking.drop()
        return commit('setFieldsWithOverlays', [])
      }
      const questions = asked.map(({ item: { fieldCrop, landArea }, valid_from, valid_to }) => ({
        ...(fieldCrop && { _id: fieldCrop._id }),
        // the crop of a group names no field
        ...(landArea._id ? { land_area_id: landArea._id } : groupId && { land_areas_group_id: groupId }),
        valid_from,
        ...(valid_to && { valid_to }),
      }))
      await checking(CropPlanApi.findOverlays.call(questions), overlays => {
        const among = clashesAmong(asked)
        const found = asked.flatMap(({ item, index, valid_from: begins }, i): OverlayEntry[] => {
          if (overlays[i]) return [{ item, index, overlay: overlays[i], begins }]
          return among.has(index) ? [{ item, index, begins }] : []
        })
        commit('setFieldsWithOverlays', found)
      })
      const { ready, failure } = checking.state
      if (failure) feedback(told('overlaysNotChecked'))
      // a newer question goes on
      if (ready || failure) commit('setCheckingOverlays', false)
    },

    setBulkEditItem({ commit, state: now }: Context, item: BulkEditItem) {
      const items = new Map(now.bulkEditItems)
      if (item.checked) items.set(keyOf(item), item)
      else items.delete(keyOf(item))
      commit('setBulkEditItems', items)
    },
    /**
     * All crops of a season, on fields that aren't in sight too, and its free places: grassland lasts for years, and the next
     * season is still to be planned around it.
     */
    async bulkEditSelectAllByYear(
      { commit, state: now }: Context,
      { year, filters, value }: { year: number; filters: SeasonFilters; value: boolean },
    ) {
      commit('setBulkEditYears', new Map(now.bulkEditYears).set(year, value))
      const find = async () => {
        const fields = new Map((await FieldsApi.getFieldsFiltered.call(filters)).map(field => [field._id, field]))
        const crops = await CropPlanApi.ofSeason.call([...fields.keys()], year)
        const grown = crops.map(({ fieldId, fieldCrop, place }) => ({
          landArea: place ?? fields.get(fieldId)!,
          fieldCrop,
        }))
        if (filters.showOnlyFilteredCrops) return grown
        for (const { fieldId } of crops) fields.delete(fieldId)
        return [...grown, ...[...fields.values()].map(landArea => ({ landArea, fieldCrop: undefined }))]
      }
      const found = (await answered(find()))?.answer
      if (!found) {
        commit('setBulkEditYears', new Map(now.bulkEditYears).set(year, !value))
        return feedback('common.serverError')
      }
      if (!found.length && value) {
        commit('setBulkEditYears', new Map(now.bulkEditYears).set(year, false))
        return feedback(t('crops.nothingInSeason', { year }), 6000)
      }
      const crop = filters.showOnlyFilteredCrops ? filters.search_crop_id : undefined
      const items = new Map(now.bulkEditItems)
      for (const { landArea, fieldCrop } of found) {
        if (crop && fieldCrop?.crop_id !== crop) continue
        const item = { landArea, year, fieldCrop, checked: value, withSeason: !!fieldCrop }
        const before = items.get(keyOf(item))
        // what has stood for years changes from the first of the ticked seasons on, until the last
        const years =
          before && fieldCrop && !isSownFor(fieldCrop, year) ? [before.year, before.lastYear ?? year, year] : [year]
        if (value) items.set(keyOf(item), { ...item, year: Math.min(...years), lastYear: Math.max(...years) })
        else items.delete(keyOf(item))
      }
      commit('setBulkEditItems', items)
    },
    resetBulkEditItems: ({ commit }: Context) => commit('setBulkEditItems', new Map()),
    resetBulkEditYears: ({ commit }: Context) => commit('setBulkEditYears', new Map()),
  },
} satisfies Module<CropsState, unknown>

export default cropsStore
