// Takes the place of the agriculture ministry's services in tests, and answers in their own forms.
import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

export interface RegisteredBlock {
  /** The registry's id of this state of the block. */
  id: string
  code: string
  square: string
  hectares: string
  since: string
  /** In national coordinates. */
  outline: string
  /** Sown in parts: each with its name and its crops, as [code, first day, last day]. */
  parcels: { name: string; crops: [code: string, from: string, to: string][] }[]
  /** The registry knows it, and refuses to tell more of it for this reason. */
  refused?: string
}

/**
 * What may happen to an answer: it gets lost, never comes, is cut off, is no answer, says that the service is broken or
 * closed, or knows nothing of the subject.
 */
export type Trouble = 'lost' | 'silent' | 'cut' | 'down' | 'fault' | 'closed' | 'unknown'

/** A rectangle, metres east and north of a place in the highlands. */
export function ring(east: number, north: number, width: number, height: number): string {
  // Both coordinates are negative and grow towards east and north, so ring(300, 0, 300, 300)
  // begins at -665700 -1126000.
  const [x, y] = [-666_000 + east, -1_126_000 + north]
  // The first corner comes again at the end, since a ring in this notation has to be closed.
  const corners = [
    [x, y],
    [x + width, y],
    [x + width, y + height],
    [x, y + height],
    [x, y],
  ]
  // Only the bracketed ring is given; the caller puts POLYGON or MULTIPOLYGON around it and may
  // add further rings as holes.
  return `(${corners.map(([a, b]) => `${a!.toFixed(2)} ${b!.toFixed(2)}`).join(', ')})`
}

/**
 * The one login that answer() lets in. A test gets it from startMinistry, so that it can sign with
 * the same key.
 */
const account = { username: '99novak', key: 'Kx7+spravny/klic==', subjectId: '1000999000' }

/**
 * Made anew for each start, so that changes by one test don't reach another. The areas fit the
 * outlines: 200 × 300 m is 6 ha; the second block has 9 ha less a pond of 0.5 ha, plus 3 ha behind
 * the road, which makes 11.5.
 */
const land = (): RegisteredBlock[] => [
  {
    id: '9000000001',
    code: '1001',
    square: '660-1120',
    hectares: '6.00',
    since: '2019-03-01',
    outline: `POLYGON (${ring(0, 0, 200, 300)})`,
    parcels: [{ name: 'Za humny', crops: [['105', '2025-10-01', '3000-01-01']] }],
  },
  {
    id: '9000000002',
    code: '1002/1',
    square: '660-1120',
    hectares: '11.50',
    since: '2020-05-01',
    // a pond in the first part, and a second part behind the road
    outline: `MULTIPOLYGON ((${ring(300, 0, 300, 300)}, ${ring(400, 100, 100, 50)}), (${ring(620, 0, 100, 300)}))`,
    parcels: [
      { name: 'U rybníka', crops: [['260', '2025-08-20', '3000-01-01']] },
      { name: 'Za cestou', crops: [['96', '2026-03-01', '3000-01-01']] },
    ],
  },
  {
    id: '9000000003',
    code: '1003',
    square: '660-1120',
    hectares: '4.00',
    since: '2020-05-01',
    outline: `POLYGON (${ring(0, 400, 200, 200)})`,
    parcels: [{ name: 'Pod lesem', crops: [['426', '2015-01-01', '3000-01-01']] }],
  },
]

type Content = Record<string, string | readonly string[]>
/**
 * A list repeats its element once for each value, and an empty list leaves it out. Values aren't
 * escaped, because they are often elements themselves; plain text with an ampersand must come
 * escaped already, as in the firm's name below.
 */
const elements = (content: Content): string =>
  Object.entries(content)
    .flatMap(([name, values]) => [values].flat().map(value => `<ns2:${name}>${value}</ns2:${name}>`))
    .join('')

/**
 * Ids of parcels and crops are built from the block's code, the parcel's position and the crop's
 * first day: 1002/1-0 for the first parcel of the second block, 1002/1-0-2025-08-20 for its crop.
 * The user and the cadastral overlaps are the same for every block, whatever its size.
 */
const blockOf = (block: RegisteredBlock) =>
  elements({
    IDDPB: block.id,
    ZKOD: block.code,
    CTVEREC: block.square,
    VYMERA: block.hectares,
    STAVID: '4',
    PLATNOSTOD: block.since,
    PLATNOSTDO: '3000-01-01',
    KULTURA: 'R',
    KULTURAID: '2',
    KULTURANAZEV: 'standardní orná půda',
    UZIVATEL: elements({ IDUZIVATELE: '5501', OBCHODNIJMENO: 'Novák &amp; syn', IC: '12345679' }),
    GEOMETRIE: block.outline,
    PREKRYVKATUZE: [
      elements({ KUKOD: '643211', KUNAZEV: 'Dolní Lhota', VYMPREKRYV: '0.20', PLATNOSTOD: block.since }),
      elements({ KUKOD: '643205', KUNAZEV: 'Horní Lhota', VYMPREKRYV: '3.80', PLATNOSTOD: block.since }),
    ],
    ZAKLADNI: elements({ KOD: 'NADMVYSKA', HODNOTANUM: '512.4', PLATNOSTOD: block.since, PLATNOSTDO: '3000-01-01' }),
    ZEMPARCELY: block.parcels.map(({ name, crops }, i) =>
      elements({
        IDPARCELA: `${block.code}-${i}`,
        NAZEV: name,
        PLODINA: crops.map(([KODPLODINY, PLATNOSTOD, PLATNOSTDO]) =>
          elements({ PESTOVANIID: `${block.code}-${i}-${PLATNOSTOD}`, KODPLODINY, PLATNOSTOD, PLATNOSTDO }),
        ),
      }),
    ),
  })

/**
 * Here the coordinates are positive and the north-south one comes first. In the terms of the
 * outlines the point is -665900 -1125850, which is the middle of the first block: 100 m east and
 * 150 m north of its corner.
 */
const soilTest = (block: RegisteredBlock) =>
  elements({
    CTVEREC: block.square,
    ZKOD: block.code,
    AZPBOD: elements({
      SOURADNICEX: '1125850.00',
      SOURADNICEY: '665900.00',
      DRUHPUDY: 'S',
      MERENI: elements({
        DATUM: '2024-10-15',
        KULTURA: '2',
        VYSLEDKY: elements({ MERENI: elements({ FAKTOR: 'P', HODNOTA: '92', MJ: 'mg/kg', HODNOCENI: 'D' }) }),
      }),
    }),
  })

/**
 * Puts each block on the same parcel with its whole area, so the overlap equals the block's own
 * hectares.
 */
const parcelUnder = (block: RegisteredBlock) =>
  elements({
    CTVEREC: block.square,
    ZKOD: block.code,
    PREKRYVPARKN: elements({ KUKOD: '643205', PARCISLO: '120', PARPODLOMENI: '3', VYMPREKRYV: block.hectares }),
  })

/**
 * Written by hand because elements() knows no attributes. The averages have a decimal comma and
 * fit a month of 31 days: 1240 / 31 = 40 and 62 / 31 = 2.
 */
const category = (Kod: string, Popis: string, Pocet: string, PrumernyDenniStav: string) =>
  `<ns2:Kategorie Kod="${Kod}" Popis="${Popis}">` +
  `${elements({ Pocet, PocetPriznak: 'KD', PrumernyDenniStav })}</ns2:Kategorie>`

/** One premise with two stables, the second of which is empty. */
const premise = () =>
  elements({
    KrmneDnyResult: elements({
      Provozovna: elements({
        RegistracniCislo: 'CZ57001234',
        NazevProvozovny: 'Novák &amp; syn',
        KatastralniUzemi: 'Horní Lhota',
        Staj: [
          `<ns2:Staj>1</ns2:Staj>${category('TUR-05', 'Krávy dojené', '1240', '40,00')}${category('9', 'Lamy', '62', '2,00')}`,
          '<ns2:Staj>2</ns2:Staj>',
        ],
      }),
    }),
  })

/**
 * Fixed answers by the name of the service. A service listed here is also open: answer() asks it
 * for neither signature nor subject.
 */
const registers: Record<string, string> = {
  LPI_GPL01D: elements({
    PLODINA: [
      elements({ ID: '105', NAZEV: 'Pšenice ozimá', IDSKUPPLODIN: '3' }),
      elements({ ID: '96', NAZEV: 'Ječmen jarní', IDSKUPPLODIN: '3' }),
    ],
  }),
  RHN_GHN01D:
    '<ns2:DATZMENY>2026-03-01</ns2:DATZMENY><ns2:ROW ID="0071" NAZ="Ledek &amp; síra" MD="HE" KAT_N="2" CH_N="27">' +
    '<ns2:NS KOEF="60" PLATNOST_OD="2015-01-01"></ns2:NS><ns2:NS KOEF="80" PLATNOST_OD="2999-01-01"></ns2:NS></ns2:ROW>',
}
/** In two parts, the first of which says where to go on. */
const products = (isRest: boolean) =>
  elements({
    ...(!isRest && { IDLAST: '5' }),
    POLOZKA: elements({
      ID: isRest ? '9' : '5',
      OJP: isRest ? 'Druhý' : 'První',
      ROZHODNUTI: elements({ ID: '1', EKO: isRest ? '1' : '0', B_FCE: 'Herbicid' }),
    }),
  })

/** As the register of animals says no. */
export const refusal = (KodChyby: string, PopisChyby: string): string =>
  elements({ Chyby: elements({ KodChyby, PopisChyby }) })

/**
 * Works out the token anew and looks for it in the request. It is the SHA-512, in base64, of the
 * body's text followed by the raw bytes of the key's SHA-1, so a body that differs by a single
 * space no longer fits.
 */
const signed = (xml: string, body: string) => {
  const digest = createHash('sha1').update(account.key).digest()
  const token = createHash('sha512')
    .update(Buffer.concat([Buffer.from(body), digest]))
    .digest('base64')
  // The token is sought in the whole envelope, as it can't stand inside the body that it is made
  // from; the user's name has to be in the body and so is covered by the signature.
  return xml.includes(`type="A01">${token}</`) && body.includes(`userID="${account.username}"`)
}

type Route = (asked: IncomingMessage, answer: ServerResponse) => unknown

/** `routes` adds other addresses of the ministry, by their paths: the weekly files, the map service. */
export async function startMinistry({ routes = {} }: { routes?: Record<string, Route> } = {}) {
  /** A test may change them, as the registry does from one day to the next. */
  const blocks = land()
  /** What happens to the next answers, one after another; undefined lets one pass. */
  const troubles: (Trouble | undefined)[] = []
  /** The services that were asked. */
  const asked: string[] = []
  /** What the register of animals answers; a test may have it refuse. */
  const animals = { answer: premise() }

  // Picks the answer by service, with question reading single values of the request. The blocks
  // are looked up at each call, so what a test changes in them shows in the next answer.
  function contentFor(service: string, question: (name: string) => string | undefined): string {
    // The same service is asked in two ways: without GETDATA it tells just its status and the date
    // of the last change, with it the parcels too.
    const isData = question('GETDATA') === '1'
    if (service === 'LPI_GKN01B' && !isData)
      return elements({ DATA: elements({ STATUS: '1', DATZMENYPB: '2026-02-27' }) })
    if (service === 'LPI_GKN01B')
      return elements({ DATA: elements({ STATUS: '1', PUDNIBLOK: blocks.map(parcelUnder) }) })
    // The list gives no more than what identifies a block and since when; the rest comes block by
    // block from LPI_DDP01B.
    if (service === 'LPI_GDP11B')
      return elements({
        PUDNIBLOK: blocks.map(({ id, code, square, since }) =>
          elements({ IDDPB: id, ZKOD: code, CTVEREC: square, PLATNOSTOD: since }),
        ),
      })
    if (service === 'LPI_DDP01B') {
      const block = blocks.find(({ id }) => id === question('IDDPB'))
      // An id that isn't among the blocks is refused like one with a reason of its own, which is
      // why the block surely exists where blockOf is called.
      const refused = block ? block.refused : 'Blok neexistuje'
      return refused ? elements({ CHYBY: elements({ POPIS: refused }) }) : elements({ PUDNIBLOK: blockOf(block!) })
    }
    // Only the first block has been tested; when a test empties the blocks, the commitment comes
    // without any.
    if (service === 'LPI_AZP01C')
      return elements({
        DATA: elements({ STATUS: '1', ZAVAZEK: elements({ PUDNIBLOK: blocks.slice(0, 1).map(soilTest) }) }),
      })
    if (service === 'IZR_KMD02A') {
      // Both days must be there and written as year-month-day. Their order and whether such days
      // exist aren't looked at.
      const isAsked = ['DATUMOD', 'DATUMDO'].every(name => /^\d{4}-\d\d-\d\d$/.test(question(name) ?? ''))
      return isAsked ? animals.answer : refusal('1', 'Chybí období')
    }
    // The first part ends with IDLAST 5. Asking on with that 5 brings the second part, which has
    // no IDLAST and so ends the list.
    if (service === 'EPH_GCP01E') return products(question('IDLAST') === '5')
    return registers[service] ?? ''
  }

  const server = createServer((request, response) => {
    const { pathname } = new URL(request.url!, 'http://ministry')
    const route = routes[pathname]
    // Added addresses come first, and they use up no trouble and aren't noted in asked.
    if (route) return void route(request, response)
    if (pathname !== '/ssl/nosso-app/EPO/WS/v2Online/vOKOsrv.ashx') return void response.writeHead(404).end()
    void text(request).then(xml => answer(xml, response))
  })

  function answer(xml: string, response: ServerResponse): void {
    // Each request to the service takes one entry off the queue, whatever it asks; an empty queue
    // lets it pass.
    const trouble = troubles.shift()
    // The body is taken together with its own tags, because the signature is made over exactly
    // that text.
    const [body = ''] = /<SOAP:Body[^]*<\/SOAP:Body>/.exec(xml) ?? []
    const [, service = ''] = /vOKOid="(\w+)"/.exec(body) ?? []
    // Noted before any trouble strikes, so lost and silent questions are counted as well.
    asked.push(service)
    // The connection stays open without an answer, until the asker gives up or close() ends it.
    if (trouble === 'silent') return
    if (trouble === 'lost') return void response.destroy()
    if (trouble === 'down') return void response.writeHead(503).end('<html><body>Odstávka</body></html>')
    const send = (content: string, status = 200) => {
      const whole =
        '<?xml version="1.0" encoding="utf-8"?><SOAP:Envelope xmlns:SOAP="http://schemas.xmlsoap.org/soap/envelope/">' +
        `<SOAP:Body>${content}</SOAP:Body></SOAP:Envelope>`
      response.writeHead(status, { 'content-type': 'text/xml; charset=utf-8' })
      // A cut answer still arrives as a complete response with its usual status, so the break
      // shows only in the XML.
      response.end(trouble === 'cut' ? whole.slice(0, whole.length / 2) : whole)
    }
    const fault = (code: string, words: string) =>
      send(`<SOAP:Fault><faultcode>SOAP:${code}</faultcode><faultstring>${words}</faultstring></SOAP:Fault>`, 500)
    // The notice of a closed service comes with status 200 and without any ResponseContent, unlike
    // a fault, which has status 500.
    if (trouble === 'closed')
      return send(
        '<vOKO:Response xmlns:vOKO="http://www.pds.eu/vOKO/v0200"><vOKO:Error>Vážení uživatelé, služba je mimo provoz</vOKO:Error></vOKO:Response>',
      )
    if (trouble === 'fault') return fault('Server', 'Vnitřní chyba')
    const isOpen = service in registers || service === 'EPH_GCP01E'
    // The signature is judged before the subject, so a wrong key gives a fault even when the
    // subject is unknown too.
    if (!isOpen && !signed(xml, body)) return fault('Client', 'Neplatný podpis')
    // Finds the first element of that name under any prefix, and gives undefined when there is
    // none or it has elements inside.
    const question = (name: string) => new RegExp(`:${name}>([^<]*)<`).exec(body)?.[1]
    const isKnown = isOpen || (trouble !== 'unknown' && body.includes(`subjectID="${account.subjectId}"`))
    const isOfAnimals = service.startsWith('IZR')
    // An unknown subject is told in two ways: the register of animals answers with an error of its
    // own, the others with status 0.
    const content = isKnown
      ? contentFor(service, question)
      : isOfAnimals
        ? refusal('10', 'Subjekt neexistuje')
        : elements({ DATA: elements({ STATUS: '0', DATZMENYPB: '2999-12-31' }) })
    // The name's beginning decides the namespace, and the root is in capitals for services that
    // are neither LPI nor IZR.
    const [namespace, root] = service.startsWith('LPI')
      ? [`http://sitewell.cz/lpis/schemas/${service}`, 'Response']
      : isOfAnimals
        ? [`http://www.pds.eu/${service}`, 'Response']
        : [`http://www.ccv.cz/${service}`, 'RESPONSE']
    send(
      `<vOKO:Response xmlns:vOKO="http://www.pds.eu/vOKO/v0200" vOKOid="${service}"><vOKO:ResponseContent>` +
        `<ns2:${root} xmlns:ns2="${namespace}">${content}</ns2:${root}></vOKO:ResponseContent></vOKO:Response>`,
    )
  }

  // Port 0 lets the system choose a free one, so several can run side by side. The address is
  // known only once the server listens.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    account,
    blocks,
    troubles,
    asked,
    animals,
    // Silent answers leave connections open, and the server would not finish closing while they
    // last.
    close() {
      server.closeAllConnections()
      server.close()
    },
  }
}
