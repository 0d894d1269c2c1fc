import { endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { asList, type Dated, largest, type OneOrMany, type Overlapping, validOn } from '../../../core/data/registry.ts'
import type { LandArea } from '../../../fields/data/schemas/fields.ts'
import { latinise } from '../../../platform/data.ts'
import type { DeclaredCrop, PortalBlock } from '../portal/portal.ts'
import { type Element, having } from './answers.ts'

type CadastralArea = Overlapping & Dated & { KUKOD?: string; KUNAZEV?: string }

const ENDED = '5'

/** A block in the form that all lists of land read; what the register doesn't say is left out. */
export function recordOf(block: Element): LandArea {
  // parcels that are sown in one have outlines of their own
  const { ZEMPARCELY: _, ...record } = block as LandArea & { STAVID?: string }
  const areas = asList(record.PREKRYVKATUZE as OneOrMany<CadastralArea>)
  const current = areas.filter(area => !area.PLATNOSTOD || validOn(area, new Date()))
  const { KUKOD = '', KUNAZEV = '' } = largest(current) ?? {}
  const user = record.UZIVATEL
  return {
    ...record,
    STAV: record.STAV ?? (record.STAVID === ENDED ? 'NEUCINNY' : 'UCINNY'),
    ...(user && { UZIVATEL: { ...user, OBCHODNIJMENO_na: latinise(user.OBCHODNIJMENO ?? '') } }),
    ...(KUKOD && { district: { KUKOD, KUNAZEV, KUNAZEV_na: latinise(KUNAZEV) } }),
  }
}

interface SownCrop extends Dated {
  KODPLODINY: string
  PESTOVANIID?: string
  /** "true" or "1" for a catch crop. */
  MEZIPLODINA?: string
}

function cropOf({ KODPLODINY, PESTOVANIID, PLATNOSTOD, PLATNOSTDO }: SownCrop): DeclaredCrop[] {
  if (!PLATNOSTOD) return []
  const id = PESTOVANIID ?? `${KODPLODINY} ${PLATNOSTOD}`
  return [{ id, crop: KODPLODINY, from: startOfDay(PLATNOSTOD), ...(PLATNOSTDO && { to: endOfDay(PLATNOSTDO) }) }]
}

const meet = (one: DeclaredCrop, other: DeclaredCrop) =>
  (!other.to || one.from <= other.to) && (!one.to || other.from <= one.to)

/** The crops that the whole block was sown with. Where its parcels differ, nobody knows how the farmer divides his field. */
export function cropsOf(parcels: readonly Element[]): DeclaredCrop[] {
  const sown = parcels.map(parcel => {
    const crops = having<SownCrop>(parcel, 'KODPLODINY')
    return crops.filter(({ MEZIPLODINA }) => !['true', '1'].includes(MEZIPLODINA ?? '')).flatMap(cropOf)
  })
  return sown.flatMap((crops, i) =>
    crops.filter(crop =>
      sown.every((others, j) => i === j || !others.some(other => other.crop !== crop.crop && meet(crop, other))),
    ),
  )
}

const began = (one: LandArea, other: LandArea) => ((one.PLATNOSTOD ?? '') < (other.PLATNOSTOD ?? '') ? -1 : 1)

/** The block of this id from all its versions that the register has given. */
export function blockOf(id: string, given: readonly Element[]): PortalBlock | undefined {
  const block = given.find(({ IDDPB }) => IDDPB === id)
  if (!block) return undefined
  const parcels = having(block, 'IDPARCELA')
  const [parcel, ...others] = parcels
  const name = others.length ? undefined : parcel?.NAZEV
  // each version has an id of its own, and lists compare the one that the block has now
  const versions = given.map(recordOf).map(({ GEOMETRIE: _, ...version }) => ({ ...version, IDDPB: id }))
  return {
    record: recordOf(block),
    ...(versions.length > 1 && { versions: versions.sort(began) }),
    ...(typeof name === 'string' && { name }),
    crops: cropsOf(parcels),
  }
}
