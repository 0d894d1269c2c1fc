import {
  as,
  collection,
  currentCaller,
  date,
  type DocumentOf,
  free,
  list,
  method,
  number,
  publication,
  record,
  text,
} from '../../platform/data.ts'

/** A level that the coefficient reaches, or a band that it enters. */
export type Threshold =
  | { type: 'threshold'; value: number; description?: string }
  | { type: 'border'; from: number; to: number; show?: boolean; description?: string }

/** A model of a disease or pest. Several may bear one name: the stages of one insect. */
export interface Disease {
  name: string
  description?: string
  startDate: Date
  endDate: Date
  threshold: Threshold[]
}

/** The models that are reckoned for a station, by their numbers. */
export const PredictionsData = collection(
  'Orvana.Predictions.Data',
  record({
    _id: text().optional(),
    address: text().optional(),
    user_id: text().optional(),
    diseases: free<Record<string, Disease>>().optional(),
  }),
  { indexes: ['address'] },
)
export type PredictionsOfStation = DocumentOf<typeof PredictionsData>

/** The coefficient of one model at one station on one day. */
export const PredictionsAggregated = collection(
  'Orvana.Predictions.Aggregated',
  record({ _id: text().optional(), address: text(), disease: number(), date: date(), sum: number() }),
  {
    indexes: ['address,disease,date'],
    finders: {
      getLast(address?: string, disease?: number) {
        return address && disease ? this.findOne({ address, disease }, { sort: { date: -1 } }) : undefined
      },
    },
  },
)
export type Prediction = DocumentOf<typeof PredictionsAggregated>

export const PredictionsSuggestions = collection(
  'Orvana.Predictions.Suggestions',
  record({ _id: text().optional(), user_id: text().optional(), suggestion: text().max(200).optional() }),
)

const MOST_STATIONS = 200
const addresses = list(text().max(100)).max(MOST_STATIONS)
/** Models by the address of their station. */
const Wanted = free<Record<string, number[]>>().check(
  wanted =>
    (Object.keys(wanted).length <= MOST_STATIONS &&
      Object.values(wanted).every(ids => Array.isArray(ids) && ids.length <= 100 && ids.every(Number.isInteger))) ||
    'common.badArguments',
)

export const PredictionsDataApi = {
  PUB: { ALL: publication('Orvana_PredictionsData_All', { args: [addresses], may: 'sensors.view' }) },
  getAllData: method('Orvana_PredictionsData_GetAllData', {
    args: [record({ addrs: addresses.optional() })],
    may: 'sensors.view',
    on: 'server',
    gives: as<PredictionsOfStation[]>(),
  }),
}

export const PredictionsAggregatedApi = {
  // a public widget shows them to strangers
  PUB: { SELECTED: publication('Orvana_PredictionsAggregated_Selected', { args: [Wanted], may: 'everyone' }) },
}

export const PredictionsSuggestionsApi = {
  createSuggestion: method('Orvana_PredictionsSuggestions_SubmitSuggestion', {
    args: [record({ user_id: text().optional(), suggestion: text().max(200) })],
    clean: true,
    may: 'signedIn',
    run: ({ suggestion }) => void PredictionsSuggestions.insert({ user_id: currentCaller().userId ?? '', suggestion }),
  }),
}
