import { collection, record, text } from '../../platform/data.ts'

/** Fertilisers that this page has asked the server for; reports on the work being written look their contents up here. */
export const ClientFertilizers = collection(
  'ClientFertilizers',
  record({ _id: text().optional(), NAZ: text().optional() }).open(),
  { local: true },
)
