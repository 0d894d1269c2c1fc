import { asList, type OneOrMany } from '../../../core/data/registry.ts'
import { landUseOf } from '../../../fields/data/landUses.ts'
import type { LandArea } from '../../../fields/data/schemas/fields.ts'
import { settings } from '../../../platform/server.ts'
import { type Element, having } from '../ministry/answers.ts'
import { elementsOf } from './reading.ts'

const BLOCKS = 'LPIS_DPB_UCINNE'

const his = (registryUser: string) =>
  '<Filter xmlns="http://www.opengis.net/ogc"><PropertyIsEqualTo>' +
  `<PropertyName>uzivatel</PropertyName><Literal>${registryUser}</Literal></PropertyIsEqualTo></Filter>`

interface Ring {
  posList: string | { '#text': string; srsDimension?: string }
}

function ringOf(within: Element): string {
  const { posList } = having<Ring>(within, 'posList')[0]!
  const { '#text': numbers, srsDimension = 2 } = typeof posList === 'string' ? { '#text': posList } : posList
  const values = numbers.trim().split(/\s+/)
  const points = values.flatMap((value, i) => (i % Number(srsDimension) ? [] : [`${value} ${values[i + 1]}`]))
  return `(${points.join(', ')})`
}

/** The outline as the registry writes it elsewhere. */
export function outlineOf(geometry: Element): string {
  const parts = having<{ exterior: Element; interior?: OneOrMany<Element> }>(geometry, 'exterior')
  const outlines = parts.map(
    ({ exterior, interior }) => `(${[exterior, ...asList<Element>(interior)].map(ringOf).join(', ')})`,
  )
  return `MULTIPOLYGON (${outlines.join(', ')})`
}

interface BlockOnMap {
  idPudnihoBloku: string
  zkracenyKod: string
  kodCtverec: string
  uzivatel: string
  vymera: string
  kultura: string
  GEOMETRY: Element
}

/** All of somebody's blocks in the country, of which the map says little more than where they lie. */
export async function blocksOnMap(registryUser: string): Promise<LandArea[]> {
  const asked = new URLSearchParams({
    SERVICE: 'WFS',
    VERSION: '1.1.0',
    REQUEST: 'GetFeature',
    TYPENAME: BLOCKS,
    SRSNAME: 'EPSG:5514',
    FILTER: his(registryUser),
  })
  const found = await elementsOf({ url: `${settings.lpisMapUrl}?${asked}`, holding: 'idPudnihoBloku' })
  const own = (found as unknown as BlockOnMap[]).filter(({ uzivatel }) => uzivatel === registryUser)
  // who is asked about has land, so it was no answer to the question
  if (!own.length) throw new Error(`The map finds nothing that ${registryUser} farms`)
  return own.map(block => ({
    IDDPB: block.idPudnihoBloku,
    ZKOD: block.zkracenyKod,
    CTVEREC: block.kodCtverec,
    VYMERA: block.vymera,
    STAV: 'UCINNY',
    KULTURANAZEV: block.kultura,
    // crops and reports go by the code, which the map leaves out
    ...landUseOf(block.kultura),
    GEOMETRIE: outlineOf(block.GEOMETRY),
  }))
}
