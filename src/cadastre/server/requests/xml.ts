import { XMLParser, XMLValidator } from 'fast-xml-parser'
import { type Extract, isElement } from '../../data/extracts.ts'

const parser = new XMLParser({
  ignoreAttributes: false,
  attributeNamePrefix: '',
  attributesGroupName: '$',
  textNodeName: '_',
  removeNSPrefix: true,
  parseTagValue: false, // numbers begin with zeros
  parseAttributeValue: false,
  ignoreDeclaration: true,
  htmlEntities: true, // letters may come as numbers
  isArray: (_name, _path, _isLeaf, isAttribute) => !isAttribute,
})

/** A document as extracts are stored. One that was broken off is an error, not a shorter document. */
export function readXml(xml: string): Extract {
  const fault = XMLValidator.validate(xml)
  if (fault !== true) throw new Error(`A broken document: ${fault.err.msg}`)
  return parser.parse(xml) as Extract
}

/** An attribute of an element that `readXml` has read. */
export function attributeOf(element: Extract, name: string): string {
  const value = isElement(element.$) ? element.$[name] : undefined
  return typeof value === 'string' ? value : ''
}

const marks: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }
export const escaped = (text: string): string => text.replace(/[&<>"]/g, mark => marks[mark]!)
