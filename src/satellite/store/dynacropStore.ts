/*
 * Holds what the browser knows of one field seen from above: its outline, clear days, pictures and
 * zones, with the filters and the selection. Choosing a field drops the questions still open,
 * empties the lists and fills them again step by step; answers reach the state through `ask`.
 * Clear days and pictures are two lists with places of their own, matched by calendar day. That is
 * why pictures are merged into the days after both have come, and why a selection is written for
 * both lists at once.
 */
import type { MultiPolygon, Polygon } from 'geojson'
import type { Module, MutationTree } from 'vuex'
import { instantAt, yearOf } from '../../core/data/clock.ts'
import { dayOf } from '../../core/data/dates.ts'
import { DynacropApi, type Layer, LAYERS, type Observation, type Zonation } from '../data/zonation.ts'
import { type Asked, latest, type ModuleContext, put } from '../../platform/browser.ts'
import { dynacropMutationTypes as type } from './mutationTypes.ts'

/** A day on which the field could be seen; it has a picture once that has been downloaded. */
type ValidObservation = Pick<Observation, 'DATE'> & Partial<Observation>

/**
 * `observations` has only days with a picture, `validObservations` every clear day, so the same
 * day mostly stands at different places in the two.
 */
const state = () => ({
  fieldId: null as string | null,
  observations: [] as Observation[],
  zonations: [] as Zonation[],
  validObservations: [] as ValidObservation[],
  fieldGeometry: null as Polygon | MultiPolygon | null,
  layers: ['NDVI', 'NDWI', 'NDMI', 'LAI', 'FAPAR'] as Layer[],
  numberOfZonesOptions: [3, 5],
  legendPaths: Object.fromEntries(
    LAYERS.map(layer => [layer, `/images/dynacrop-cmaps/cmap_${layer.toLowerCase()}.png`]),
  ) as Record<Layer, string>,
  observationsFilters: {
    layer: 'NDVI' as Layer,
    dateFrom: null as Date | null,
    dateTo: null as Date | null,
    processingType: 'observation',
  },
  zonationFilters: {
    layer: 'NDVI' as Layer,
    dateFrom: null as Date | null,
    dateTo: null as Date | null,
    numberOfZones: 5 as 3 | 5,
    processingType: 'field_zonation',
  },
  showControlPanel: false,
  // Places in the lists above; the first is 0, and null stands for none.
  selectedZonation: null as number | null,
  selectedObservation: null as number | null,
  selectedValidObservation: null as number | null,
  selectedDate: null as Date | null,
})
export type DynacropState = ReturnType<typeof state>

/**
 * Makes a mutation that sets one member of one group of filters; the types let through only a
 * value that fits this member.
 */
const filter =
  <F extends 'observationsFilters' | 'zonationFilters', K extends keyof DynacropState[F]>(filters: F, member: K) =>
  (to: DynacropState, value: DynacropState[F][K]): void =>
    void (to[filters][member] = value)

const mutations = {
  [type.SET_FIELD_ID]: put('fieldId'),
  [type.SET_FIELD_GEOMETRY]: put('fieldGeometry'),
  [type.SET_OBSERVATIONS]: put('observations'),
  [type.SET_ZONATIONS]: put('zonations'),
  [type.SET_VALID_OBSERVATIONS]: put('validObservations'),
  [type.SET_OBSERVATIONS_FILTER_LAYER]: filter('observationsFilters', 'layer'),
  [type.SET_OBSERVATIONS_FILTER_DATE_FROM]: filter('observationsFilters', 'dateFrom'),
  [type.SET_OBSERVATIONS_FILTER_DATE_TO]: filter('observationsFilters', 'dateTo'),
  [type.SET_ZONATIONS_FILTER_LAYER]: filter('zonationFilters', 'layer'),
  [type.SET_ZONATIONS_FILTER_DATE_FROM]: filter('zonationFilters', 'dateFrom'),
  [type.SET_ZONATIONS_FILTER_DATE_TO]: filter('zonationFilters', 'dateTo'),
  [type.SET_ZONATIONS_FILTER_NUMBER_OF_ZONES]: filter('zonationFilters', 'numberOfZones'),
  [type.SET_SHOW_CONTROL_PANEL]: put('showControlPanel'),
  [type.SET_SELECTED_ZONATION]: put('selectedZonation'),
  [type.SET_SELECTED_OBSERVATION]: put('selectedObservation'),
  [type.SET_SELECTED_VALID_OBSERVATION]: put('selectedValidObservation'),
  [type.SET_SELECTED_DATE]: put('selectedDate'),
  // Replaces one entry and leaves the length alone, so places that are selected in this list still
  // point to the same days.
  [type.SET_VALID_OBSERVATION](to, { index, observation }: { index: number; observation: ValidObservation }) {
    to.validObservations[index] = observation
  },
} satisfies MutationTree<DynacropState>
type Context = ModuleContext<DynacropState, typeof mutations>

const dynacropStore = {
  namespaced: true,
  state,
  getters: {
    // Compared with null, since 0 is a place too; a place beyond the end of the list also gives
    // undefined.
    selectedZonationObj: ({ zonations, selectedZonation: place }: DynacropState) =>
      place === null ? undefined : zonations[place],
    selectedObservationObj: ({ observations, selectedObservation: place }: DynacropState) =>
      place === null ? undefined : observations[place],
  },
  mutations,
  actions: {
    setFieldId,
    subscribeField,
    updateGeometry,
    fetchObservations,
    fetchValidObservations,
    fetchAvailableObservations,
    mergeAvailableToValid,
    fetchValidObservation,
    createZonation,
    fetchZonations,
    setSelectedObservation,
    setSelectedValidObservation,
    setSelectedDate,
    // Clears the places in both lists and the date together, so that none of them is left pointing
    // to a day that the others have given up.
    deselectObservation: (context: Context) => select(context, null, null, null),
    decrementSelectedObservation,
    setSelectedZonation: ({ commit }: Context, index: number) => commit(type.SET_SELECTED_ZONATION, index),
    deselectZonation: ({ commit }: Context) => commit(type.SET_SELECTED_ZONATION, null),
    setObservationsFilterLayer,
    initDateRanges,
  },
} satisfies Module<DynacropState, unknown>

export default dynacropStore

/** What is asked about the field that is shown. Another field makes all of it void. */
const asking = {
  service: latest(),
  outline: latest(),
  days: latest(),
  pictures: latest(),
  picture: latest(),
  zonation: latest(),
  zonations: latest(),
}
/**
 * Puts a question about the field that is shown at this moment and hands the answer to `take`.
 * Without a field nothing is sent and the result is false. Each kind of question has its own entry
 * in `asking`, so a question about days doesn't displace one about pictures.
 */
async function ask<T>(
  { state: { fieldId } }: Context,
  what: keyof typeof asking,
  question: (fieldId: string) => Promise<T>,
  take: (answer: T) => unknown = () => {},
): Promise<boolean> {
  return !!fieldId && asking[what](question(fieldId), take)
}
/** How the last question after it went. Reactive. */
export const asked = (what: keyof typeof asking): Asked => asking[what].state

/** The place of the first observation of that day, null without one. */
function placeOf(observations: readonly ValidObservation[], day: Date | undefined): number | null {
  // Days are compared, not moments: a picture taken at 10:15 matches an entry for midnight of the
  // same day.
  const place = observations.findIndex(({ DATE }) => dayOf(DATE) === dayOf(day))
  return place < 0 ? null : place
}

/**
 * The one way to change the selection of a day: the place among the pictures, the place among the
 * clear days and the date must speak of the same day, and null stands for what is missing.
 */
function select({ commit }: Context, observation: number | null, valid: number | null, day: Date | null): void {
  commit(type.SET_SELECTED_OBSERVATION, observation)
  commit(type.SET_SELECTED_VALID_OBSERVATION, valid)
  commit(type.SET_SELECTED_DATE, day)
}

async function setFieldId(context: Context, fieldId?: string): Promise<void> {
  const { state, commit } = context
  if (!fieldId) return
  // Must come before the new id is set, or a late answer about the former field could land in the
  // lists of the new one.
  for (const asked of Object.values(asking)) asked.drop()
  commit(type.SET_FIELD_ID, fieldId)
  commit(type.SET_FIELD_GEOMETRY, null)
  commit(type.SET_OBSERVATIONS, [])
  commit(type.SET_ZONATIONS, [])
  commit(type.SET_VALID_OBSERVATIONS, [])
  // The order matters: `initDateRanges` reads the clear days that `fetchObservations` has put into
  // the state.
  const steps: ((context: Context) => unknown)[] = [subscribeField, fetchObservations, initDateRanges]
  for (const step of steps) {
    await step(context)
    // Another field was chosen during the wait; its own call does the remaining steps, and going
    // on here would only repeat them for it.
    if (state.fieldId !== fieldId) return
  }
}

function subscribeField(context: Context) {
  return ask(context, 'service', fieldId => DynacropApi.subscribeField.call({ fieldId }))
}

function updateGeometry(context: Context) {
  return ask(
    context,
    'outline',
    fieldId => DynacropApi.fetchFieldGeometry.call({ fieldId }),
    outline => context.commit(type.SET_FIELD_GEOMETRY, outline ?? null),
  )
}

/** Pictures fill the box around the outline for which they were drawn, so it is asked for together with them. */
async function fetchObservations(context: Context): Promise<void> {
  await updateGeometry(context)
  await fetchValidObservations(context)
  // Comes after the clear days, because it merges the pictures into their list; the other way
  // round, the fresh list of bare days would wipe them out.
  await fetchAvailableObservations(context)
}

function fetchValidObservations(context: Context) {
  return ask(
    context,
    'days',
    fieldId => DynacropApi.fetchValidObservations.call({ fieldId }),
    days => {
      const observations = days.map(DATE => ({ DATE }))
      context.commit(type.SET_VALID_OBSERVATIONS, observations)
    },
  )
}

async function fetchAvailableObservations(context: Context): Promise<void> {
  // The layer is noted before asking, so that `take` can compare it with the one chosen when the
  // answer arrives.
  const { layer, processingType } = context.state.observationsFilters
  const filters = { layer, processingType }
  const take = (pictures: Observation[]) => {
    // another layer has been chosen, whose pictures are yet to be asked for
    if (context.state.observationsFilters.layer !== layer) return
    // Committed before the merge, which reads the pictures from the state.
    context.commit(type.SET_OBSERVATIONS, pictures)
    mergeAvailableToValid(context)
  }
  await ask(context, 'pictures', fieldId => DynacropApi.fetchObservations.call({ fieldId, filters }), take)
}

/**
 * Gives each clear day the picture of the same day. With clear days on 3, 8 and 13 May and a
 * picture of 8 May alone, place 1 gets its PNG, while places 0 and 2 stay bare dates and can still
 * be downloaded.
 */
function mergeAvailableToValid({ state: { observations, validObservations }, commit }: Context): void {
  validObservations.forEach(({ DATE }, index) => {
    const place = placeOf(observations, DATE)
    if (place === null) return
    const { DATE: date, PNG } = observations[place]!
    commit(type.SET_VALID_OBSERVATION, { index, observation: { DATE: date, PNG } })
  })
}

/** Has the picture of a day downloaded; the lists are read again whether that succeeds or not. */
async function fetchValidObservation(context: Context, index: number): Promise<void> {
  // A place outside the list has no date, so nothing is downloaded and the lists are merely read
  // again.
  const date = context.state.validObservations[index]?.DATE
  const { layer, processingType } = context.state.observationsFilters
  if (date) {
    const filters = { layer, processingType, date }
    await ask(context, 'picture', fieldId => DynacropApi.downloadObservation.call({ fieldId, filters }))
  }
  await fetchObservations(context)
}

/** Tells whether the field has such zones now. */
async function createZonation(context: Context): Promise<boolean> {
  // Both ends of the range are needed; without one the answer is false and nothing is sent. The
  // layer, the number of zones and the type of processing go along as they are.
  const { dateFrom, dateTo, ...filters } = context.state.zonationFilters
  if (!dateFrom || !dateTo) return false
  return ask(context, 'zonation', fieldId =>
    DynacropApi.createZonation.call({ fieldId, filters: { ...filters, dateFrom, dateTo } }),
  )
}

async function fetchZonations(context: Context): Promise<void> {
  // The outline is read again first, as it is for the pictures, so that zones aren't shown with an
  // older one.
  await updateGeometry(context)
  await ask(
    context,
    'zonations',
    fieldId => DynacropApi.fetchZonations.call({ fieldId, filters: {} }),
    zonations => context.commit(type.SET_ZONATIONS, zonations),
  )
}

function setSelectedObservation(context: Context, index: number): void {
  const day = context.state.observations[index]?.DATE
  // The place among the clear days is looked up by day, and is null if that list lacks it.
  select(context, index, placeOf(context.state.validObservations, day), day ?? null)
}

/**
 * Works for a day without a picture too: if place 4 is 12 June and nothing has been downloaded for
 * it, the selection becomes null among the pictures, 4 among the clear days, and 12 June. With a
 * picture, the date is that of the picture.
 */
function setSelectedValidObservation(context: Context, index: number): void {
  const { observations, validObservations } = context.state
  const day = validObservations[index]?.DATE
  const place = placeOf(observations, day)
  select(context, place, index, (place === null ? day : observations[place]?.DATE) ?? null)
}

/** The first observation from that day on, or the last there is. */
function setSelectedDate(context: Context, date: Date): void {
  const { observations, validObservations } = context.state
  // Relies on the clear days standing oldest first. With 2, 7 and 12 June, 5 June finds place 1,
  // while 20 June finds none and falls back to the last, place 2.
  const next = validObservations.findIndex(({ DATE }) => DATE >= date)
  const valid = next < 0 ? validObservations.length - 1 : next
  const day = validObservations[valid]?.DATE
  // An empty list makes `valid` -1, which must not get into the state as a place.
  select(context, placeOf(observations, day), day ? valid : null, day ?? null)
}

function decrementSelectedObservation(context: Context): void {
  const { observations, selectedObservation: place } = context.state
  // Steps back by one and goes round at the start: of five pictures, place 3 leads to 2, and both
  // 0 and null lead to 4. An empty list leaves the selection alone.
  if (observations.length) setSelectedObservation(context, (place || observations.length) - 1)
}

async function setObservationsFilterLayer(context: Context, layer: Layer): Promise<void> {
  const { state, commit } = context
  const { fieldId } = state
  // Set before fetching, since the question about pictures takes its layer from the state.
  commit(type.SET_OBSERVATIONS_FILTER_LAYER, layer)
  await fetchObservations(context)
  // While the pictures were coming, another field or layer may have been chosen, and selecting
  // here would then disturb that later choice.
  const isAsked = state.fieldId === fieldId && state.observationsFilters.layer === layer
  if (isAsked && state.observations.length) setSelectedObservation(context, 0)
}

/** From the first clear day since last New Year but one to the last; without any, nothing is set. */
function initDateRanges({ state: { validObservations }, commit }: Context): void {
  // In 2025 this is the start of 2024. If all clear days are older, the range has no first day but
  // still gets a last one.
  const since = instantAt(yearOf() - 1, 1)
  const first = validObservations.find(({ DATE }) => DATE >= since)?.DATE ?? null
  const last = validObservations.at(-1)?.DATE ?? null
  // Each call makes a Date of its own, so the two ends of the range for zones share no object with
  // each other or with the list. Both begin on the last clear day, which makes that range a single
  // day until it is changed.
  const copy = () => last && new Date(last)
  commit(type.SET_OBSERVATIONS_FILTER_DATE_FROM, first)
  commit(type.SET_OBSERVATIONS_FILTER_DATE_TO, last)
  commit(type.SET_ZONATIONS_FILTER_DATE_FROM, copy())
  commit(type.SET_ZONATIONS_FILTER_DATE_TO, copy())
}
