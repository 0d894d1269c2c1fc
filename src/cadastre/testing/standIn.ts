// Stands for the cadastral office in tests: its paid remote access and its open map service, in their own forms.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { AREA, parcels, parcelXml, sheets, sheetXml, type StandInParcel, type StandInSheet } from './land.ts'

/**
 * The ampersand and the accents are there so that a request has to escape and encode the password
 * rightly: answerPaid compares it after valueOf has put the entities back.
 */
export const account = { username: 'FARMA', password: 'kámen & hlína' }
/** Another customer, who doesn't see the first one's reports. */
export const otherAccount = { username: 'DRUHA', password: 'jíl' }
const VERSION = '3.1'
const PRICES = { sheet: 100, parcel: 10 }
/**
 * The order counts: each SeznamSestav moves a report one place on, and the places are also used by
 * index to decide when a price is shown and charged.
 */
const STATES = ['čeká', 'vytváří se', 'zpracován']
const CANCELLED = 'zrušen'

interface Report {
  id: number
  /** Name of the account that has ordered it. */
  owner: string
  name: string
  xml: string
  price: number
  state: string
}

export interface StandIn {
  /** Settings of a server that is to ask here. */
  env: { CADASTRE_URL: string; CADASTRE_MAP_URL: string }
  /** Every operation that was asked of the paid service. */
  asked: string[]
  /** Kč, for each report once. */
  charged: number[]
  /** Questions to the map service, and the most that it had at once. */
  map: { questions: number; atOnce: number }
  /** Leaves questions to the map service unanswered until it is told otherwise. */
  holdMap(isHeld: boolean): void
  /** The next such operation is carried out, and its answer never arrives. */
  loseAnswer(operation: string): void
  /** What this customer fetches is charged and never arrives, until it is told otherwise. */
  loseReports(username?: string): void
  /** The next such operation is refused with a code of the office's. */
  refuse(operation: string, code: number): void
  /** Gives up every report that was ordered. */
  cancelReports(): void
  /** Answers nothing but a page that speaks of repairs, until it is told otherwise. */
  stop(isStopped: boolean): void
  close(): Promise<void>
}

/**
 * The parts are joined before they are decoded, as a letter with an accent may be split between
 * two of them.
 */
async function read(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = []
  for await (const part of request) parts.push(part as Buffer)
  return Buffer.concat(parts).toString()
}
const marks: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"' }
/**
 * Text of the first element with this local name, whatever its prefix or attributes. It is
 * undefined where there is none, and an empty string for an empty element; numeric entities stay
 * as they are written.
 */
const valueOf = (xml: string, name: string) =>
  new RegExp(`<[\\w]+:${name}(?: [^>]*)?>([^<]*)<`)
    .exec(xml)?.[1]
    ?.replace(/&(\w+);/g, (_, mark: string) => marks[mark]!)

/**
 * Each call has its own reports, counters and port, so tests don't disturb each other, and each
 * has to be closed. One server answers for both services: a path of a map query goes to answerMap,
 * anything else to answerPaid.
 */
export async function cadastreStandIn(): Promise<StandIn> {
  const reports: Report[] = []
  // Names here lack the ending "Request", while the keys of refusals have it. An entry of either
  // is used up by the first signed-in request that meets it.
  const lost = new Set<string>()
  const refusals = new Map<string, number>()
  const [asked, charged, map] = [[] as string[], [] as number[], { questions: 0, atOnce: 0 }]
  // Undefined lets answers go out; a list collects them until holdMap is called again.
  let held: (() => void)[] | undefined
  let losing: string | undefined
  let [isStopped, fetches, open] = [false, 0, 0]

  const message = (code: number, level = code ? 'CHYBA' : 'INFORMACE') =>
    `<c:zprava kod="${code}" uroven="${level}">Zpráva ${code}</c:zprava>`
  // A report that waits or is being made has no price yet, so the element is left out rather than
  // empty.
  const describe = (report: Report, file = '') =>
    `<s:report><s:id>${report.id}</s:id><s:nazev>${report.name}</s:nazev>${
      STATES.indexOf(report.state) === 0 || report.state === STATES[1] ? '' : `<s:cena>${report.price}</s:cena>`
    }<s:datumPozadavku>2026-12-01T09:00:00</s:datumPozadavku><s:stav>${report.state}</s:stav><s:format>xml</s:format>${file}</s:report>`
  // The first message tells the outcome: code 0 is information, any other a fault.
  const listed = (inner: string, code = 0) =>
    // a notice of an outage to come, which is marked as a fault and is none
    `<s:vysledek>${message(code)}${message(9003, 'CHYBA')}</s:vysledek><s:reportList>${inner}</s:reportList>`

  const ownerOf = (request: string) => valueOf(request, 'Username') ?? ''
  // Number and owner must both fit, so another customer's report gets the same 304 as one that
  // doesn't exist.
  const reportOf = (request: string) =>
    reports.find(({ id, owner }) => String(id) === valueOf(request, 'idSestavy') && owner === ownerOf(request))
  function ordered(owner: string, name: string, price: number, xml: string | undefined): string {
    if (!xml) return listed('', 304)
    // Reports are never removed, so their count gives unused numbers: 3456789001, then 3456789002.
    // These are too big for a signed 32-bit integer.
    const report = { id: 3_456_789_001 + reports.length, owner, name, xml, price, state: STATES[0]! }
    reports.push(report)
    return listed(describe(report))
  }
  const sheetOrder = (request: string, sheet: StandInSheet | undefined) =>
    ordered(ownerOf(request), 'Výpis z katastru nemovitostí', PRICES.sheet, sheet && sheetXml(sheet))

  // Keyed by the name of the element in the request's body. A string is answered as plain XML, a
  // body with a file as a multipart message.
  const operations: Record<string, (xml: string) => string | { body: string; file: string }> = {
    GenerujLVRequest: xml =>
      sheetOrder(
        xml,
        sheets.find(({ id }) => String(id) === valueOf(xml, 'lvId')),
      ),
    GenerujLVZjednoduseneRequest: xml =>
      sheetOrder(
        xml,
        valueOf(xml, 'katastrUzemiKod') === String(AREA.kod)
          ? sheets.find(({ number }) => String(number) === valueOf(xml, 'lvCislo'))
          : undefined,
      ),
    GenerujInfoOParcelachRequest(xml) {
      const parcel = parcels.find(({ id }) => String(id) === valueOf(xml, 'parcelaId'))
      return ordered(ownerOf(xml), 'Informace o parcelách', PRICES.parcel, parcel && parcelXml(parcel))
    },
    SeznamSestavRequest(xml) {
      const report = reportOf(xml)
      if (!report) return listed('', 304)
      // A new report is "vytváří se" at the first question and "zpracován" at the second; after
      // that the list has no next state and it stays so.
      report.state = STATES[STATES.indexOf(report.state) + 1] ?? report.state
      return listed(describe(report))
    },
    VratSestavuRequest(xml) {
      const report = reportOf(xml)
      if (!report) return listed('', 304)
      // A cancelled report is described without a file, and is neither charged nor changed.
      if (report.state === CANCELLED) return listed(describe(report))
      // This has to look at the state before the next line overwrites it. A fetch repeated
      // straight away finds "zaúčtován" and adds no second price.
      if (report.state === STATES[2]) charged.push(report.price)
      report.state = 'zaúčtován'
      const include =
        '<s:souborSestavy><xop:Include xmlns:xop="http://www.w3.org/2004/08/xop/include" href="cid:sestava%40cuzk"/></s:souborSestavy>'
      // Both forms of delivery take turns, counted over all customers: the first fetch brings the
      // file as an attached part, which the cid names with its @ encoded as %40, the second as
      // base64 inside the XML.
      if (++fetches % 2) return { body: listed(describe(report, include)), file: report.xml }
      const text = Buffer.from(report.xml).toString('base64')
      return listed(describe(report, `<s:souborSestavy>${text}</s:souborSestavy>`))
    },
    NajdiParceluRequest(xml) {
      const [id, stem, part] = ['parcelaId', 'kmenoveCislo', 'poddeleni'].map(name => valueOf(xml, name))
      // An id decides alone; otherwise area, number and subdivision must all fit. A parcel whose
      // part is null fits a request that leaves the subdivision out or empty.
      const found = parcels.filter(parcel =>
        id
          ? String(parcel.id) === id
          : valueOf(xml, 'katastrUzemiKod') === String(AREA.kod) &&
            String(parcel.stem) === stem &&
            String(parcel.part ?? '') === (part ?? ''),
      )
      // A parcel of another type comes before the ones that were found, so a caller that takes the
      // first without reading parcelaType gets the wrong one.
      const old = found.length
        ? '<v:Parcela><c:idParcely>9</c:idParcely><c:parcelaType>PZE</c:parcelaType><c:kmenoveCislo>1</c:kmenoveCislo></v:Parcela>'
        : ''
      return `<v:vysledek>${message(found.length ? 0 : 392)}</v:vysledek><v:ParcelaList>${old}${found
        .map(
          parcel =>
            `<v:Parcela><c:idParcely>${parcel.id}</c:idParcely><c:parcelaType>PKN</c:parcelaType><c:kmenoveCislo>${parcel.stem}</c:kmenoveCislo>${
              parcel.part === null ? '' : `<c:poddeleniCisla>${parcel.part}</c:poddeleniCisla>`
            }${parcel.isBuilding ? '' : `<c:lvId>${parcel.sheet.id}</c:lvId>`}<c:druhCislovaniPar>${
              parcel.isBuilding ? 1 : 2
            }</c:druhCislovaniPar></v:Parcela>`,
        )
        .join('')}</v:ParcelaList>`
    },
  }

  // The order of the steps matters to the tests. An unknown operation gets 404 and isn't noted in
  // asked; a wrong password is noted, but uses up no refusal and no loss.
  function answerPaid(xml: string, response: ServerResponse): void {
    const [, name = ''] = /<soapenv:Body>\s*<\w+:(\w+)/.exec(xml) ?? []
    const operation = operations[name]
    if (!operation) return void response.writeHead(404, { 'content-type': 'text/html' }).end('<html>404')
    asked.push(name.replace(/Request$/, ''))
    const envelope = (body: string) =>
      `<soapenv:Envelope xmlns:soapenv="http://schemas.xmlsoap.org/soap/envelope/" xmlns:c="urn:cz:gov:cuzk:iskn:types:common:${VERSION}" xmlns:s="urn:cz:gov:cuzk:iskn:types:wsdp:sestavy:${VERSION}" xmlns:v="urn:cz:gov:cuzk:iskn:types:wsdp:vyhledat:${VERSION}"><soapenv:Body>${body}</soapenv:Body></soapenv:Envelope>`
    const type = 'text/xml; charset=utf-8'
    const isSignedIn = [account, otherAccount].some(
      ({ username, password }) => ownerOf(xml) === username && valueOf(xml, 'Password') === password,
    )
    if (!isSignedIn) {
      const fault =
        '<soapenv:Fault><faultcode>wsse:FailedAuthentication</faultcode><faultstring>Failed to assert identity with UsernameToken.</faultstring></soapenv:Fault>'
      return void response.writeHead(500, { 'content-type': type }).end(envelope(fault))
    }
    const refusal = refusals.get(name)
    refusals.delete(name)
    // A refused operation isn't carried out, so it orders, moves and charges nothing.
    const given = refusal ? listed('', refusal) : operation(xml)
    const isLost = name === 'VratSestavuRequest' && ownerOf(xml) === losing
    // The connection is cut only after the operation has run, so a report may be ordered or
    // charged though the caller sees a failure. The deletion stands first so that a single loss is
    // used up even while all reports are being lost.
    if (lost.delete(name.replace(/Request$/, '')) || isLost) return void response.destroy()
    const answered = (body: string) =>
      envelope(`<s:${name.replace('Request', 'Response')}>${body}</s:${name.replace('Request', 'Response')}>`)
    if (typeof given === 'string') return void response.writeHead(200, { 'content-type': type }).end(answered(given))
    // MIME wants CRLF line ends and an empty line between headers and content; the boundary must
    // be the one named in the content type below.
    const part = (id: string, content: string) =>
      `--hranice\r\nContent-Type: application/xop+xml\r\nContent-ID: <${id}>\r\n\r\n${content}\r\n`
    response
      .writeHead(200, { 'content-type': 'multipart/related; type="application/xop+xml"; boundary="hranice"' })
      .end(`${part('zprava@cuzk', answered(given.body))}${part('sestava@cuzk', given.file)}--hranice--\r\n`)
  }

  const PAGE = 20
  function answerMap(layer: string, query: URLSearchParams, response: ServerResponse): void {
    // Layer 7 gives the area whatever the query says; other layers search the parcels. Undefined
    // means a query that isn't understood, an empty list one that finds nothing.
    const found = layer === '7' ? [{ attributes: AREA }] : parcelsFor(query)?.map(featureOf)
    const from = Number(query.get('resultOffset') ?? 0)
    const page = found && {
      spatialReference: { wkid: 102_067, latestWkid: 5514 },
      ...(found.length > from + PAGE && { exceededTransferLimit: true }),
      features: found.slice(from, from + PAGE),
    }
    // Sent with status 200 as well, so a caller has to look for the error in the body.
    const refusal = { error: { code: 400, message: 'Unable to complete operation.', details: [] } }
    response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(page ?? refusal))
  }

  const server = createServer((request, response) => {
    void (async () => {
      const text = await read(request)
      // Looked at before anything is counted, so asked and map don't grow during an outage.
      if (isStopped) return response.writeHead(503, { 'content-type': 'text/html' }).end('<html>Odstávka')
      // The path must end in "query": the map's parameters are read from the body, and a request
      // with them in the address would go to the paid service.
      const [, layer] = /^\/map\/(\d+)\/query$/.exec(request.url ?? '') ?? []
      if (!layer) return answerPaid(text, response)
      map.questions++
      // The peak of open questions; each is taken off again when its answer goes out.
      map.atOnce = Math.max(map.atOnce, ++open)
      // others that were sent at the same time are counted too
      const answer = () => {
        open--
        answerMap(layer, new URLSearchParams(text), response)
      }
      if (held) held.push(answer)
      else setImmediate(answer)
    })()
  })
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>(resolve => server.listen(0, resolve))
  const url = `http://localhost:${(server.address() as AddressInfo).port}`
  return {
    env: { CADASTRE_URL: `${url}/ws/wsdp/${VERSION}`, CADASTRE_MAP_URL: `${url}/map` },
    asked,
    charged,
    map,
    loseAnswer: operation => void lost.add(operation),
    loseReports: username => void (losing = username),
    refuse: (operation, code) => void refusals.set(`${operation}Request`, code),
    // Only reports ordered so far are touched; later ones start as usual.
    cancelReports: () => reports.forEach(report => (report.state = CANCELLED)),
    holdMap(isHeld) {
      // Answers held so far go out on each call, also when holding is asked for again, which then
      // starts a new list.
      held?.forEach(answer => answer())
      held = isHeld ? [] : undefined
    },
    stop: now => void (isStopped = now),
    async close() {
      // Without this, close would wait for connections still open, such as those of held map
      // questions.
      server.closeAllConnections()
      await new Promise(resolve => server.close(resolve))
    },
  }
}

/** Of what can be asked in the service's language only what farms ask. */
function parcelsFor(query: URLSearchParams): StandInParcel[] | undefined {
  const where = query.get('where') ?? ''
  const [, ids] = /^id IN \(([\d,]+)\)$/.exec(where) ?? []
  if (ids) return parcels.filter(({ id }) => ids.split(',').includes(String(id)))
  const [, area, numbers] = /^katastralniuzemi = (\d+) AND \((.+)\)$/.exec(where) ?? []
  if (numbers) {
    // The clauses are compared as text, so a caller must write them with exactly these spaces and
    // this order. One clause needs the outer brackets too.
    const isAsked = ({ isBuilding, stem, part }: StandInParcel) =>
      numbers
        .split(' OR ')
        .includes(
          `(druhcislovanikod = ${isBuilding ? 1 : 2} AND kmenovecislo = ${stem} AND poddelenicisla ${part === null ? 'IS NULL' : `= ${part}`})`,
        )
    return Number(area) === AREA.kod ? parcels.filter(isAsked) : []
  }
  const box = query.get('geometry')?.split(',').map(Number)
  if (where !== '1=1' || query.get('inSR') !== '5514' || box?.length !== 4) return undefined
  const [west = 0, south = 0, east = 0, north = 0] = box
  return parcels.filter(({ ring }) => {
    // The first and third corners of the ring are taken for its lower left and upper right.
    // Parcels that only touch the box count as well.
    const [[left, bottom], , [right, top]] = ring as [[number, number], unknown, [number, number]]
    return left <= east && right >= west && bottom <= north && top >= south
  })
}

/**
 * The codes 1 for buildings and 2 for land must agree with those in the where clause above.
 */
const featureOf = ({ id, stem, part, isBuilding, kind, squareMetres, ring }: StandInParcel) => ({
  attributes: {
    id,
    kmenovecislo: stem,
    poddelenicisla: part,
    druhcislovanikod: isBuilding ? 1 : 2,
    vymeraparcely: squareMetres,
    druhpozemkukod: kind,
    katastralniuzemi: AREA.kod,
    platido: null,
  },
  geometry: { rings: [ring] },
})
