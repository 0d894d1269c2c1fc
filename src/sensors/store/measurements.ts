import { computed, type ComputedRef, onScopeDispose, shallowReactive, shallowRef, watch } from 'vue'
import { onUserChange, useSubscription } from '../../platform/browser.ts'
import { Failure } from '../../platform/data.ts'
import {
  type AggType,
  MOST_RECORDS,
  MqttAggregatedApi,
  MqttRecordsApi,
  type Ranges,
  type SensorRecord,
} from '../data/measurements.ts'
import { joined, missing, since, type Span } from '../data/ranges.ts'
import { aliveSensors, type Sensor, Sensors, SensorsApi } from '../data/sensors.ts'

/** What a screen wants to show of a station. */
export interface MeasurementsQuestion {
  address: string
  aggType: AggType
  from: Date
  to: Date
}

/** What is known of one station by hours, days, months or in full. */
interface Held {
  covered: Span[]
  /** The oldest first. */
  records: SensorRecord[]
  /** The newest news of the station that these records follow. */
  news: number
}

const held = shallowReactive(new Map<string, Held>())
const keyOf = ({ address, aggType }: Pick<MeasurementsQuestion, 'address' | 'aggType'>) => `${aggType} ${address}`
const nothing: Held = { covered: [], records: [], news: 0 }

const spanOf = ({ from, to }: MeasurementsQuestion): Span => [from.getTime(), to.getTime()]
const timeOf = (record: SensorRecord) => record.date.getTime()

/** Widgets that appear together ask together: each station is asked for once. */
const GATHERING = 30
interface SharedCall {
  spans: Span[]
  news: number
  isSent: boolean
  answer: Promise<void>
}
const calls = new Map<string, SharedCall>()
let session = 0
onUserChange(() => {
  session++
  calls.clear()
  held.clear()
})

/** Loads what is missing, once the answer that is on its way has brought its share. */
async function load(asked: MeasurementsQuestion, latest: number): Promise<void> {
  const key = keyOf(asked)
  const mine = session
  const earlier = calls.get(key)
  if (earlier?.isSent) await earlier.answer.catch(() => {})
  const gaps = mine === session ? gapsOf(asked, latest) : []
  if (!gaps.length) return
  const call = calls.get(key) ?? newCall(asked)
  call.spans = joined([...call.spans, ...gaps])
  call.news = Math.max(call.news, latest)
  return call.answer
}

function newCall(asked: MeasurementsQuestion): SharedCall {
  const key = keyOf(asked)
  const mine = session
  async function send(): Promise<void> {
    await new Promise(resolve => setTimeout(resolve, GATHERING))
    if (mine !== session) return
    call.isSent = true
    try {
      const fresh = await ask(asked, call.spans)
      if (mine !== session) return
      // as many as there may be: what lies before the oldest one has not come
      const answered = fresh.length < MOST_RECORDS ? call.spans : since(timeOf(fresh[0]!), call.spans)
      take(key, answered, fresh, call.news)
    } finally {
      if (mine === session) calls.delete(key)
    }
  }
  const call: SharedCall = { spans: [], news: 0, isSent: false, answer: send() }
  calls.set(key, call)
  return call
}

/** Each station in a call of its own: the server gives all that it may of it, and none waits for the others. */
function ask({ address, aggType }: MeasurementsQuestion, spans: readonly Span[]): Promise<SensorRecord[]> {
  const ranges: Ranges = { [address]: spans.map(([from, to]) => [new Date(from), new Date(to)]) }
  return aggType === 'all' ? MqttRecordsApi.getDeltas.call(ranges) : MqttAggregatedApi.getDeltas.call(ranges, aggType)
}

function take(key: string, spans: readonly Span[], fresh: readonly SensorRecord[], news: number): void {
  const { covered, records, news: known } = held.get(key) ?? nothing
  const isAsked = (time: number) => spans.some(([from, to]) => time >= from && time <= to)
  const kept = records.filter(record => !isAsked(timeOf(record)))
  held.set(key, {
    covered: joined([...covered, ...spans]),
    records: [...kept, ...fresh].sort((one, other) => timeOf(one) - timeOf(other)),
    news: Math.max(news, known),
  })
}

/** The first record from this moment on. */
function placeOf(records: readonly SensorRecord[], time: number): number {
  let [low, high] = [0, records.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (timeOf(records[middle]!) < time) low = middle + 1
    else high = middle
  }
  return low
}

/** From when on the question is answered: all of it, or its newest records where a screen can't bear more. */
function answeredSince(asked: MeasurementsQuestion): number | undefined {
  const { covered, records } = held.get(keyOf(asked)) ?? nothing
  const [from, to] = spanOf(asked)
  const gap = missing(covered, [from, to]).at(-1)
  if (!gap) return from
  const start = gap[1] + 1
  return placeOf(records, to + 1) - placeOf(records, start) >= MOST_RECORDS ? start : undefined
}

/** What is to be loaded for a question: what was never asked for, and what the station's news have changed. */
function gapsOf(asked: MeasurementsQuestion, latest: number): Span[] {
  const { covered, records, news } = held.get(keyOf(asked)) ?? nothing
  const span = spanOf(asked)
  const gaps = answeredSince(asked) === undefined ? missing(covered, span) : []
  // the running hour, day or month changes with each record that comes in
  const last = records.at(-1)
  if (latest > news && latest >= span[0]) gaps.push([last ? timeOf(last) : span[0], Math.max(span[1], latest)])
  return joined(gaps)
}

const shortened = shallowReactive(new Map<object, number>())
/** From when on the screen shows measurements, if something on it can't show its whole period. */
export const shownSince = computed(() => (shortened.size ? new Date(Math.max(...shortened.values())) : undefined))

export interface Measurements {
  /** The oldest first. */
  readonly records: ComputedRef<readonly SensorRecord[]>
  /** For `ListStates`, and for whoever shows that something is on its way. */
  readonly state: ComputedRef<{ ready: boolean; failure?: Failure }>
  ask(): void
}

/**
 * The one source of measurements for all widgets and pages. What was loaded once stays; a station's news are added as they
 * come. Undefined asks nothing.
 */
export function useMeasurements(question: () => MeasurementsQuestion | undefined): Measurements {
  const failure = shallowRef<Failure>()
  const times = shallowRef(0)
  let isGone = false
  const self = {}
  onScopeDispose(() => {
    isGone = true
    shortened.delete(self)
  })
  const newsOf = (address: string) => Number(Sensors.findOne({ address, ...aliveSensors })?.last_data?.date ?? 0)

  watch(
    () => {
      const asked = question()
      return asked && ([keyOf(asked), ...spanOf(asked), newsOf(asked.address), times.value] as const)
    },
    async (now, before) => {
      const asked = question()
      if (!asked || now?.join() === before?.join()) return
      try {
        await load(asked, newsOf(asked.address))
        failure.value = undefined
      } catch (fault) {
        if (!isGone) failure.value = fault instanceof Failure ? fault : new Failure(500, (fault as Error).message)
      }
    },
    { immediate: true },
  )

  const start = computed(() => {
    const asked = question()
    return asked && answeredSince(asked)
  })
  watch(
    start,
    time => {
      if (time && time > Number(question()?.from)) shortened.set(self, time)
      else shortened.delete(self)
    },
    { immediate: true },
  )
  const records = computed(() => {
    const asked = question()
    if (!asked) return []
    const known = held.get(keyOf(asked))?.records ?? []
    const [from, to] = spanOf(asked)
    return known.slice(placeOf(known, start.value ?? from), placeOf(known, to + 1))
  })
  const state = computed(() => {
    const ready = start.value !== undefined
    return { ready, ...(!ready && failure.value && { failure: failure.value }) }
  })
  return { records, state, ask: () => void times.value++ }
}

/** The farm's sensors by name, each with its newest record, as they change. */
export function useSensors(): {
  sensors: ComputedRef<Sensor[]>
  state: ComputedRef<{ ready: boolean; failure?: Failure }>
} {
  const following = useSubscription(SensorsApi.PUB.ALL)
  return {
    sensors: computed(() => Sensors.find(aliveSensors, { sort: { name: 1 } }).fetch()),
    state: computed(() => {
      const refused = following.refused()
      return { ready: following.ready(), ...(refused && { failure: refused }) }
    }),
  }
}
