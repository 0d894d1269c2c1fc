/*
 * Asks the register of fertilisers for its data over SOAP and turns the XML into plain records.
 * The request is built and posted, and the text of the reply goes to the parser, whose result is
 * either the records or null. Builder and parser share their settings, so XML attributes sit in a
 * group called attributes on the way out and on the way in.
 */
import { XMLBuilder, XMLParser } from 'fast-xml-parser'
import { asList, type OneOrMany } from '../../../core/data/registry.ts'
import { RHN_GHN01D } from '../../data/codeLists/fertilizerService.ts'
import type { RegisterItem } from './entries.ts'

const attributes = { ignoreAttributes: false, attributeNamePrefix: '', attributesGroupName: 'attributes' } as const
const builder = new XMLBuilder(attributes)
const parser = new XMLParser({
  ...attributes,
  removeNSPrefix: true,
  parseAttributeValue: false, // ids begin with zeros
  parseTagValue: false,
})

const SOAP = 'http://schemas.xmlsoap.org/soap/envelope/'
const ENVELOPE_NAMESPACE = 'vOKO'

/** The ministry's whole register of fertilisers, as it stands today. */
export async function fetchFertilizers(host: string): Promise<RegisterItem[] | null> {
  // The five minutes cover the reading of the body too, as the signal aborts that as well.
  const response = await fetch(RHN_GHN01D.getWsdlUrl(host), {
    method: 'POST',
    headers: { 'content-type': 'text/xml; charset=utf-8' },
    body: requestText(host),
    signal: AbortSignal.timeout(5 * 60_000),
  })
  // An error status throws, while a reply that arrives properly but holds no register gives null.
  if (!response.ok) throw new Error(`The register of fertilisers answered with ${response.status}`)
  return fertilizersIn(await response.text())
}

export function requestText(host: string): string {
  const { soapRequest } = RHN_GHN01D.request(host)
  const namespace = { [`xmlns:${ENVELOPE_NAMESPACE}`]: `http://${host}/${ENVELOPE_NAMESPACE}` }
  // The namespace is added to the attributes that the request already has; spreading them first
  // keeps them.
  const body = { ...soapRequest, attributes: { ...soapRequest.attributes, ...namespace } }
  return builder.build({
    'soap:Envelope': {
      attributes: { 'xmlns:soap': SOAP },
      'soap:Body': { soapRequest: body },
    },
  })
}

interface Entry {
  attributes?: Record<string, unknown>
  NS?: OneOrMany<{ attributes?: Record<string, unknown> }>
}
type Reply = Parameters<ReturnType<typeof RHN_GHN01D.response>>[0]

/** Null where the reply holds no register: then the farms keep the one they have. */
export function fertilizersIn(xml: string): RegisterItem[] | null {
  const { Envelope } = parser.parse(xml) as { Envelope?: { Body?: Record<string, Reply> } }
  // The element in the body is found by what it contains, so its name may differ. A refusal has no
  // ResponseContent, and nothing is found.
  const reply = Object.values(Envelope?.Body ?? {}).find(part => part?.ResponseContent)
  return RHN_GHN01D.response(response => {
    // An empty element is parsed as an empty string, which is no register either.
    if (typeof response !== 'object' || response === null) return null
    // whatever the records are called, they are what has an id
    const entries = Object.values(response as Record<string, OneOrMany<Entry>>).flatMap(asList<Entry>)
    // This also drops the group of the response's own XML attributes, which stands among the
    // values but has no attributes within it.
    const fertilizers = entries.filter(entry => entry?.attributes?.ID)
    return fertilizers.map(({ attributes = {}, NS }) => ({
      attributes,
      NS: asList(NS).map(effect => effect.attributes ?? {}),
    }))
  })(reply)
}
