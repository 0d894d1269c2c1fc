import { computed, shallowRef, watch } from 'vue'
import { dayOf, endOfDay, startOfDay, toDate } from '../../../core/data/dates.ts'
import { useAnswer } from '../../../platform/browser.ts'
import { Failure, t, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { EagriLandAreasApi } from '../../../eagri/data/landBlocks.ts'
import { hectaresGone, hectaresLeft, mayBeOtherLand, type SizeChange, type SizeMeaning } from '../../data/sizeChange.ts'
import { clearCallCache } from '../../../shell/offers.ts'
import { feedback, useFormState } from '../../../widgets/offers.ts'
import { namesOfLand } from '../../data/countedTwice.ts'
import { FieldsOnBlockForm, getFieldsByIddpb } from '../../data/fieldsOnBlock.ts'
import { mayBeGone, mayCountTwice } from '../landBelow.ts'

/** Why fields are taken out of the list: nobody works them after a day, or they should never have been there. */
export type Removal = 'archive' | { until: Date }

/** The fields of one soil block on a day, as a list that is edited and saved as a whole. */
export function useBlockEditor(iddpb: () => string | undefined, saved: () => unknown) {
  /** Fields that began in the list share an outline until somebody divides it; the map opens one of them. */
  let isDivided = false
  let drawn: string | undefined
  const day = shallowRef<Date | string | null>(new Date())
  const validIn = computed(() => toDate(day.value) ?? null)
  const question = computed(() => {
    const [id, day] = [iddpb(), validIn.value]
    return id && day ? { id, day } : undefined
  })
  const stored = useAnswer(() => {
    const asked = question.value
    return asked && getFieldsByIddpb.call(asked.id, asked.day).then(block => ({ ...block, asked }))
  })
  /** The list of another day, saved for this one, would archive fields that belong to neither. */
  const answered = computed(() => (stored.value?.asked === question.value ? stored.value : undefined))
  /** Without a code the farm has no such block, and nothing could be stored. */
  const block = computed(() => (answered.value?.code ? answered.value : undefined))

  const form = useFormState({
    schema: FieldsOnBlockForm,
    document: () =>
      block.value && { _id: `${block.value.asked.id} ${dayOf(block.value.asked.day)}`, fields: block.value.fields },
    async save({ fields }, { before }) {
      if (!block.value) throw new Failure(400, 'fields.blocks.dayMissing')
      // sent all the same, an untouched list would undo what a colleague has divided meanwhile
      if (!before.fields) return
      if (resized.value.length && !meaning.value) throw new Failure(501, 'fields.size.choose')
      if (removed.value.length && !removal.value) throw new Failure(501, 'fields.removal.choose')
      const twice = countedTwice()
      if (!(await mayCountTwice(twice)))
        throw new Failure(409, t('fields.blocks.taken', { fields: namesOfLand(twice) }))
      if (!(await mayBeGone(unasked.value))) throw new Failure(409, 'fields.blocks.gone.check')
      const { code, square, asked } = block.value
      const wholeDays = [...fields, ...ended()].map(({ valid_from, valid_to, ...field }) => ({
        ...field,
        valid_from: startOfDay(valid_from),
        valid_to: valid_to ? endOfDay(valid_to) : null,
      }))
      // the form knows of new rows as if they had been there before
      const began = before.fields as Row[] | undefined
      const stored = began && { fields: began.filter(({ _id }) => _id) }
      const resizedSince = typeof meaning.value === 'object' ? { resizedSince: meaning.value.since } : {}
      isDivided = fields.length > 1 && (isNew.value || isSharedAnew.value)
      drawn = await EagriLandAreasApi.updateFields.call({
        code,
        square,
        fields: wholeDays,
        validIn: asked.day,
        before: stored,
        ...resizedSince,
      })
      clearCallCache()
    },
    saved() {
      if (isDivided) feedback('fields.blocks.drawParts', 12_000, { map: drawn ? `/mapa?fid=${drawn}` : '/mapa' })
      else feedback('packages.ui-fields.components.DialogLandArea.saved', 5000)
      saved()
    },
  })

  const fields = computed(() => form.values.fields ?? [])
  type Row = (typeof fields.value)[number]

  const known = computed(() => new Map(block.value?.fields.map(field => [field._id, field])))
  const isNew = computed(() => fields.value.some(({ _id }) => !_id))
  const gone = computed(() => [...known.value.values()].filter(({ _id }) => !fields.value.some(row => row._id === _id)))
  /** Where land goes to a new field, or comes from one that is gone, that tells what the new hectares mean. */
  const resized = computed((): SizeChange[] =>
    fields.value.flatMap(({ _id = '', name, size }) => {
      const [stored, after] = [known.value.get(_id), Number(size)]
      if (!stored || !after || !mayBeOtherLand(stored.size, after)) return []
      if (after < stored.size ? isNew.value : gone.value.length) return []
      return [{ _id, name, before: stored.size, after }]
    }),
  )
  const meaning = shallowRef<SizeMeaning>()
  watch(
    () => resized.value.length > 0,
    () => (meaning.value = undefined),
  )

  const isLarger = ({ _id, size }: Row) => Number(size) > (known.value.get(_id)?.size ?? Infinity)
  /** Whether several share land in another way from now on, so that the border between them is still to be drawn. */
  const isSharedAnew = computed(() => {
    const changed = fields.value.filter(({ _id, size }) =>
      mayBeOtherLand(known.value.get(_id)?.size ?? 0, Number(size)),
    )
    return meaning.value !== 'correction' && changed.length > 1 && changed.some(isLarger)
  })
  /** Those that are gone and have left their land to no other field: they end with a day, or are archived. */
  const removed = computed(() => (isNew.value || fields.value.some(isLarger) ? [] : gone.value))
  const removal = shallowRef<Removal>()
  watch(
    () => removed.value.length > 0,
    () => (removal.value = undefined),
  )
  function ended(): Row[] {
    const { value } = removal
    return typeof value === 'object' ? removed.value.map(field => ({ ...field, valid_to: value.until })) : []
  }

  /** Hectares that vanish where land goes on to other fields as well: neither question asks about them then. */
  const unasked = computed(() =>
    resized.value.length || removed.value.length ? 0 : hectaresGone(block.value?.fields ?? [], fields.value),
  )

  function coveredOn(day: Date): number {
    const isValid = (from?: Date | null, to?: Date | null) =>
      !!from && startOfDay(from) <= day && (!to || endOfDay(to) > day)
    const valid = fields.value.filter(field => isValid(field.valid_from, field.valid_to))
    return valid.reduce((sum, { size }) => sum + (Number(size) || 0), 0)
  }
  const covered = computed(() => coveredOn(validIn.value ?? new Date()))
  const hectares = computed(() => {
    const land = block.value?.eagriLandArea?.land_area
    return land && (Number(String(land.VYMERA).replace(',', '.')) || 0)
  })
  /** Fields of other blocks whose land the list would count a second time, be it from a day to come. */
  function countedTwice() {
    const { taken = [], fields: stored = [] } = block.value ?? {}
    const most = Math.max(covered.value, ...fields.value.map(({ valid_from }) => coveredOn(startOfDay(valid_from))))
    const before = stored.reduce((sum, { size }) => sum + size, 0)
    return most > before && hectaresLeft(hectares.value ?? 0, most, taken) < 0 ? taken : []
  }
  const title = computed(() => {
    const { code, square } = block.value ?? {}
    return code ? t('packages.ui-fields.components.PageLandArea.title', { code, square }) : t('fields.blocks.title')
  })
  return {
    title,
    /** Others only look. */
    mayEdit: userIsInRoleOrIsCompanyAdmin('fields.edit'),
    isUnknown: computed(() => !!answered.value && !block.value),
    day,
    validIn,
    stored,
    block,
    form,
    fields,
    resized,
    meaning,
    removed,
    removal,
    add: () => void (form.values.fields = [...fields.value, { name: '', valid_from: new Date() } as Row]),
    remove: (place: number) => void (form.values.fields = fields.value.filter((_, i) => i !== place)),
    covered,
    /** Of the whole block; undefined where the registry knows none. */
    hectares,
    share: computed(() => (hectares.value ? (covered.value / hectares.value) * 100 : 100)),
  }
}
export type BlockEditor = ReturnType<typeof useBlockEditor>
