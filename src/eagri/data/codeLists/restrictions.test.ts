/*
 * Checks how the register's Czech restriction texts become protective zones. The cases build items
 * with `entry` and run them through parsePlantsProtectionInfo; where only measures and crops
 * matter, `limits` strips the rest before comparing. Further tests cover the register's nozzle
 * table, the merging of equal zones and the ban near water sources. The last one covers the step
 * before parsing, which collects the items from a product's decisions.
 */
import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import type { ProtectiveZoneRow, RestrictionItem } from './protections.ts'
import { parsePlantsProtectionInfo, plantsProtectionToInfo, type ProtectiveZone } from './restrictions.ts'

/**
 * Joins the parts with '---' as plantsProtectionToInfo does, because the parser splits the text
 * there into meaning and note. An empty note still leaves its separator at the end.
 */
const entry = (ZKR: string, VYZNAM: string, POZNAMKA = '', OCHRANNA_PASMA?: ProtectiveZoneRow[]): RestrictionItem => ({
  _id: [ZKR, VYZNAM, POZNAMKA].join('---'),
  ...(OCHRANNA_PASMA && { OCHRANNA_PASMA }),
})
const limits = ({ rules: _rules, hash: _hash, id: _id, ...rest }: ProtectiveZone) => rest

const WATER = 'povrchová voda'
const OUTER = 'nezemědělská půda'

// The last two rows expect no zone for different reasons: the bees' text has '5 m' but a code that
// isn't read for distances, while the other has the right code but no measure.
test.each<[string, RestrictionItem, object[]]>([
  [
    'a slope above water',
    entry(
      'SPe3',
      'Za účelem ochrany vodních organismů neaplikujte na svažitých pozemcích (nad 3°), je-li jejich vzdálenost od povrchové vody menší než 15 m.',
    ),
    [{ svazitost: 3, vzdalenost: 15, od: WATER }],
  ],
  [
    'a grass strip on a slope, for two crops',
    entry(
      'SPe2',
      'Přípravek lze na pozemcích svažujících se k povrchovým vodám (svažitost nad 3 stupně) aplikovat pouze při použití vegetačního pásu o šířce nejméně 20 m.',
      'Aplikace do pšenice ozimé a ječmene jarního: max. 1x',
    ),
    [{ svazitost: 3, vzdalenost: 20, od: WATER, rostliny: ['pšenice ozimé', 'ječmene jarního'] }],
  ],
  [
    'distances by nozzle',
    entry(
      'SPe3',
      'Dodržte neošetřené ochranné pásmo vzhledem k povrchové vodě: bez redukce 4 m, 50 % 4 m, 75 % 0 m, 90 % 0 m',
    ),
    [{ tabulka: { BEZ_REDUKCE: 4, TRYSKA_50: 4, TRYSKA_75: 0, TRYSKA_90: 0 }, od: WATER }],
  ],
  ['one distance for two nozzles', entry('SPe3', '50 %, 75 % 5 m'), [{ tabulka: { TRYSKA_50: 5, TRYSKA_75: 5 } }]],
  ['a nozzle that needs none', entry('SPe3', '4 m, 90 %'), [{ tabulka: { BEZ_REDUKCE: 4, TRYSKA_90: 0 } }]],
  [
    'a zone without nozzles',
    entry(
      'SPe3',
      'Za účelem ochrany necílových rostlin: Dodržte ochranné pásmo 5 m vzhledem k nezemědělské půdě.',
      '(Platí pro aplikaci do kukuřice, máku a lnu)',
    ),
    [{ vzdalenost: 5, od: OUTER, rostliny: ['kukuřice', 'máku', 'lnu'] }],
  ],
  [
    'people nearby',
    entry('DO', 'Ochrana okolních osob', 'Ochranná vzdálenost 3 m od okraje ošetřovaného pozemku musí být dodržena.'),
    [{ vzdalenost: 3, od: 'okraj pozemku' }],
  ],
  [
    'an older note',
    entry(
      'SPe3',
      'Ochrana vodních organismů',
      'Při aplikaci do řepky je nutné dodržovat vzdálenost minimálně 12 m od vodních ploch a toků.',
    ),
    [{ vzdalenost: 12, od: WATER }],
  ],
  ['bees', entry('SPe8', 'Za účelem ochrany včel neaplikujte na kvetoucí plodiny, 5 m od úlů.'), []],
  ['no distance at all', entry('SPe3', 'Neaplikujte v blízkosti vod.'), []],
])('%s', (_, item, zones) => {
  const { pasma, OP2 } = parsePlantsProtectionInfo([item])
  expect(pasma.map(limits)).toEqual(zones)
  // None of these texts contains 'OP', which the ban depends on.
  expect(OP2).toBeUndefined()
})

test('the register’s table gives a zone for each row that allows any nozzle', () => {
  // Three rows give two zones: 'nelze' isn't a number, so the poppy row has no nozzle left. The
  // other two differ only in the type of their distances, which is enough to keep them apart, as
  // zones are compared by the JSON of their limits.
  const rows = [
    { PLODINY_TEXT: 'pšenice ozimá, žito', BEZ_REDUKCE: 'nelze', TRYSKA_50: '20', TRYSKA_75: '12', TRYSKA_90: '6' },
    { PLODINY_TEXT: 'mák', BEZ_REDUKCE: 'nelze' },
    { PLODINY_TEXT: 'hrách', TRYSKA_50: 20, TRYSKA_75: 12, TRYSKA_90: 6 },
  ]
  // The word 'tabulce' sends the item to the table. No digit here stands before 'm' or '%', so it
  // is 'Struk' in the note that gets it past the first filter, and the note also says where the
  // distance is measured from.
  const text = 'Za účelem ochrany vodních organismů dodržte ochranné vzdálenosti uvedené v tabulce.'
  const { pasma } = parsePlantsProtectionInfo([
    entry('SPe3', text, 'Strukturovaný údaj: vzdálenost od povrchové vody.', rows),
  ])
  // "20" as text is not the number 20
  expect(pasma.map(limits)).toEqual([
    { od: WATER, tabulka: { TRYSKA_50: '20', TRYSKA_75: '12', TRYSKA_90: '6' }, rostliny: ['pšenice ozimá', 'žito'] },
    { od: WATER, tabulka: { TRYSKA_50: 20, TRYSKA_75: 12, TRYSKA_90: 6 }, rostliny: ['hrách'] },
  ])
  // The sentence names the forbidden nozzles too, although the zone's own table leaves them out.
  expect(pasma[0]!.rules[0]).toMatch(/: trysky s redukcí úletu .*: nelze, trysky .*: dodržte vzdálenost 20m, .* 6m\.$/)
})

test('equal zones are one, with the texts and crops of all', () => {
  const of = (crops: string, meaning: string) =>
    entry('SPe3', `${meaning} Dodržte ochranné pásmo 5 m od okraje pozemku.`, `Aplikace do ${crops}: jednou`)
  // Both come to 5 m from the edge of the plot, so they share one zone. Crops are appended in the
  // order of the items, and 'lnu a kmínu' is split at ' a ' into two.
  const items = [of('máku', 'Motýli.'), of('lnu a kmínu', 'Ptáci.')]
  // Node's digest is the measure for the project's own md5, here on a text with Czech letters.
  // Only the first rule is hashed, so the order of the items matters.
  const { pasma } = parsePlantsProtectionInfo(items)
  expect(pasma).toEqual([
    {
      vzdalenost: 5,
      od: 'okraj pozemku',
      rules: items.map(item => item._id),
      rostliny: ['máku', 'lnu', 'kmínu'],
      hash: createHash('md5').update(items[0]!._id).digest('hex'),
      id: 0,
    },
  ])
})

test.each([
  ['Přípravek je vyloučen z použití v ochranném pásmu II. stupně zdrojů povrchových vod.', true],
  ['V ochranném pásmu II. stupně dodržte 5 m od vodního zdroje.', undefined],
])('%s', (meaning, OP2) => {
  // A text with 'OP' gives no zone, only a yes or no on the ban. The first has no measure and so
  // forbids the use; '5 m' in the second makes it a mere distance, and the flag stays out.
  expect(parsePlantsProtectionInfo([entry('OP II. st.', meaning)])).toEqual({ pasma: [], ...(OP2 && { OP2 }) })
})

test('a product tells each of its restrictions once', () => {
  const bees = { ZKR: 'SPe8', VYZNAM: 'Nebezpečný pro včely.' }
  const table = { ...bees, OCHRANNA_PASMA: [{ PLODINY_TEXT: 'mák', TRYSKA_50: 5 }] }
  const unmarked = { ZKR: '', VYZNAM: 'Bez označení', POZNAMKA: '5 m' }
  // Covers a list of restrictions, a decision without any, and a single one outside a list. The
  // unmarked entry is dropped by its meaning despite its '5 m'. `table` and `bees` share one id,
  // so the first stays, with its table.
  const product = { ROZHODNUTI: [{ UDAJE: [unmarked, table] }, {}, { UDAJE: bees }] }
  expect(plantsProtectionToInfo(product)).toEqual([
    { _id: 'SPe8---Nebezpečný pro včely.---', OCHRANNA_PASMA: table.OCHRANNA_PASMA },
  ])
  expect(plantsProtectionToInfo({})).toEqual([])
})
