// Stands for the open part of the ministry's land register in tests: its weekly files and its map, in their own forms.
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { strToU8, zipSync } from 'fflate'

/** A square of 100 metres, as a line of corners in national coordinates. */
const corners = (west: number, side = 100, between = ', ') =>
  [
    [0, 0],
    [side, 0],
    [side, side],
    [0, side],
    [0, 0],
  ]
    .map(([x = 0, y = 0]) => `${-669000 + west + x} ${-1130000 + y}`)
    .join(between)

/**
 * The code follows from the id, as 02/1 for block 2. Square, area and cadastral area are the same
 * for each, whatever the geometry; user and geometry are put in as ready text.
 */
const block = (id: string, user: string, geometry: string) => `<ns2:DPB>
  <ns2:IDDPB>${id}</ns2:IDDPB><ns2:ZKOD>0${id}/1</ns2:ZKOD><ns2:CTVEREC>660-1130</ns2:CTVEREC>
  <ns2:VYMERA>1.00</ns2:VYMERA><ns2:STAVID>4</ns2:STAVID><ns2:PLATNOSTDO>3000-01-01</ns2:PLATNOSTDO>
  ${user}
  <ns2:PREKRYVKATUZE><ns2:KUKOD>693936</ns2:KUKOD><ns2:KUNAZEV>Jáma</ns2:KUNAZEV><ns2:VYMPREKRYV>1</ns2:VYMPREKRYV></ns2:PREKRYVKATUZE>
  <ns2:GEOMETRIE>${geometry}</ns2:GEOMETRIE></ns2:DPB>`
/**
 * With nothing in about, the user is known by the id alone, as the one of block 1 is.
 */
const user = (id: string, about: string) =>
  `<ns2:UZIVATEL><ns2:IDUZIVATELE>${id}</ns2:IDUZIVATELE>${about}</ns2:UZIVATEL>`
const firm = user('77', '<ns2:OBCHODNIJMENO>Novák &amp; syn</ns2:OBCHODNIJMENO><ns2:IC>00012343</ns2:IC>')

/**
 * Three shapes of land: a plain square of user 88, then two blocks of the firm 77, one with an
 * inner ring of 50 metres and one in two separate parts.
 */
const village = `<?xml version="1.0" encoding="UTF-8"?>
<esb:ESBServerEnvelopeResponse xmlns:esb="http://www.mze.cz/ESBServer/1.0"><esb:Data>
<ns2:Response xmlns:ns2="http://sitewell.cz/lpis/schemas/LPI_GDP01A">
${block('1', user('88', ''), `POLYGON ((${corners(0)}))`)}
${block('2', firm, `POLYGON ((${corners(200)}), (${corners(210, 50)}))`)}
${block('3', firm, `MULTIPOLYGON (((${corners(400)})), ((${corners(600)})))`)}
</ns2:Response></esb:Data></esb:ESBServerEnvelopeResponse>`

/**
 * The same corners with blanks between them, since a posList takes no commas. Without a side it
 * falls back to 100 metres.
 */
const ring = (west: number, side?: number) =>
  `<gml:LinearRing><gml:posList srsDimension="2">${corners(west, side, ' ')}</gml:posList></gml:LinearRing>`
/**
 * All of them get the same outer ring. The 0.75 ha fits the one with an inner ring: 10,000 less
 * 2,500 square metres.
 */
const onMap = (id: string, whose: string, inside = '') => `<gml:featureMember>
  <ms:LPIS_DPB_UCINNE gml:id="LPIS_DPB_UCINNE.${id}">
    <ms:GEOMETRY><gml:Polygon srsName="EPSG:5514"><gml:exterior>${ring(800)}</gml:exterior>${inside}</gml:Polygon></ms:GEOMETRY>
    <ms:idPudnihoBloku>${id}</ms:idPudnihoBloku><ms:zkracenyKod>0${id}/1</ms:zkracenyKod>
    <ms:kodCtverec>660-1130</ms:kodCtverec><ms:uzivatel>${whose}</ms:uzivatel><ms:vymera>0.75</ms:vymera>
    <ms:kultura>travní porost</ms:kultura></ms:LPIS_DPB_UCINNE></gml:featureMember>`
/**
 * Block 3 is in the weekly file as well, under the same firm; 4 is the firm's too but is only on
 * the map, and 5 belongs to another user.
 */
const map = `<wfs:FeatureCollection xmlns:wfs="http://www.opengis.net/wfs" xmlns:gml="http://www.opengis.net/gml"
  xmlns:ms="http://mapserver.gis.umn.edu/mapserver">
  ${onMap('3', '77')}${onMap('4', '77', `<gml:interior>${ring(810, 50)}</gml:interior>`)}${onMap('5', '99')}
</wfs:FeatureCollection>`

/** What it gives, by address. */
const whole = (): [string, string | Uint8Array][] => {
  const zip = zipSync({ 'vymena.xml': strToU8(village) })
  // One area has a good file. The next has a sound archive whose XML lacks its last 400
  // characters, and the third an archive cut off after 500 bytes, so a reader can fail at either
  // stage.
  return [
    ['/data/seznam_varek.txt', '20260221\r\n20260228\r\n'],
    [fileOf('693936'), zip],
    [fileOf('600016'), zipSync({ 'vymena.xml': strToU8(village.slice(0, -400)) })],
    [fileOf('600024'), zip.slice(0, 500)],
    ['/map', map],
  ]
}
/**
 * The day is that of the last edition in the list above, so both have to change together. Though
 * declared after whole, it is there in time, as whole runs only when the server is started.
 */
export const fileOf = (area: string): string => `/data/20260228-${area}-DPB-XML-A.zip`

export async function startPublicLand() {
  // Each start has its own map, which is handed out and read at each request, so a test can
  // replace or remove a file while the server runs.
  const files = new Map(whole())
  const asked: string[] = []
  const register = createServer(({ url = '' }, response) => {
    asked.push(decodeURIComponent(url))
    // Only the path counts, so the map gives the same features whatever the query asks for. The
    // full address with its query is kept in asked.
    const file = files.get(url.split('?')[0]!)
    if (!file) response.statusCode = 404
    response.end(file)
  })
  await new Promise<void>(listening => register.listen(0, '127.0.0.1', listening))
  const address = `http://127.0.0.1:${(register.address() as AddressInfo).port}`
  return {
    /** Settings of a server that is to ask here. */
    env: { LPIS_EXPORT_URL: `${address}/data`, LPIS_MAP_URL: `${address}/map` },
    files,
    asked,
    close: () => void register.close(),
  }
}
