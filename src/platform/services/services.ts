import { as, method } from '../methods/method.ts'

/** Where a farm's answers come from: the service itself, a sample that stands for it, or nowhere. */
export type Source = 'real' | 'sample' | 'off'

/** An outside service, as one farm finds it. */
export interface ServiceState {
  name: string
  /** Key of its name. */
  title: string
  source: Source
  /** Key of a sentence: what is missing, and what works without it. */
  lacks?: string
}

/** All services beyond this server that the caller's farm could use. */
export const getServices = method('Orvana_Services_GetAll', {
  args: [],
  may: 'signedIn',
  on: 'server',
  gives: as<ServiceState[]>(),
})
