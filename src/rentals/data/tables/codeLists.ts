/** Reasons why no tax is paid, from memory; the codes are our own until the official list is at hand. */
type Reason = readonly [
  code: number,
  of: '1' | '2' | '3',
  text: string,
  section: string,
  letter?: string,
  more?: string,
]
export const exemptions: readonly Reason[] = [
  [101, '1', 'Pozemky ve vlastnictví státu', '4', 'a'],
  [102, '1', 'Pozemky obce na jejím území', '4', 'b'],
  [103, '1', 'Pozemky škol, muzeí a sociálních zařízení', '4', 'g'],
  [104, '1', 'Hřbitovy', '4', 'i'],
  [105, '1', 'Zvláště chráněná území', '4', 'j'],
  [106, '1', 'Remízky, háje, větrolamy, meze', '4', 'k', '1'],
  [107, '1', 'Ochranné pásmo vodního zdroje I. stupně', '4', 'k', '1'],
  [108, '1', 'Veřejně přístupné parky a sportoviště', '4', 'l'],
  [109, '1', 'Půda po rekultivaci', '4', 'm'],
  [110, '1', 'Zemědělská půda osvobozená vyhláškou obce', '4', 'v'],
  [201, '2', 'Stavby ve vlastnictví státu', '9', 'a'],
  [202, '2', 'Stavby obce na jejím území', '9', 'b'],
  [203, '2', 'Stavby škol, muzeí a sociálních zařízení', '9', 'k'],
  [301, '3', 'Nemovitosti postižené mimořádnou událostí', '17a'],
]

/** How somebody holds a real estate; from memory. */
export const legalRelationships = {
  V: 'Vlastník',
  S: 'Spoluvlastník',
  J: 'Společné jmění manželů',
  N: 'Nájemce nebo pachtýř',
  U: 'Uživatel',
  P: 'Právo stavby',
  H: 'Příslušnost hospodařit s majetkem státu',
} as const

/** Groups of forest types by which forestry plans name a stand: height zone and soil; a choice from memory. */
export const forestTypes = [
  '1B',
  '1C',
  '1K',
  '1L',
  '2B',
  '2K',
  '2S',
  '3B',
  '3H',
  '3K',
  '3L',
  '3S',
  '4B',
  '4K',
  '4O',
  '4S',
  '5B',
  '5K',
  '5O',
  '5S',
  '6K',
  '6O',
  '6P',
  '6S',
  '7K',
  '7P',
  '8K',
]

interface TaxOffice {
  c_ufo: string
  nazu_ufo: string
  /** The region that it serves. */
  kraj: string
  /** Invented ones, for the sample farm. */
  workplaces: Record<string, string>
}
/** Regional tax offices; their codes are from memory. */
export const taxOffices: readonly TaxOffice[] = [
  ['451', 'hlavní město Prahu', '2001', 'Praha 1'],
  ['452', 'Středočeský kraj', '2101', 'Praha-východ'],
  ['453', 'Jihočeský kraj', '2201', 'České Budějovice'],
  ['454', 'Plzeňský kraj', '2301', 'Plzeň'],
  ['455', 'Karlovarský kraj', '2401', 'Karlovy Vary'],
  ['456', 'Ústecký kraj', '2501', 'Ústí nad Labem'],
  ['457', 'Liberecký kraj', '2601', 'Liberec'],
  ['458', 'Královéhradecký kraj', '2701', 'Hradec Králové'],
  ['459', 'Pardubický kraj', '2801', 'Pardubice'],
  ['460', 'Kraj Vysočina', '2901', 'Jihlava', '2911', 'Třebíč'],
  ['461', 'Jihomoravský kraj', '3001', 'Brno'],
  ['462', 'Olomoucký kraj', '3101', 'Olomouc'],
  ['463', 'Moravskoslezský kraj', '3201', 'Ostrava'],
  ['464', 'Zlínský kraj', '3301', 'Zlín'],
].map(([c_ufo = '', region = '', seat = '', town, other, otherTown]) => ({
  c_ufo,
  nazu_ufo: `Finanční úřad pro ${region}`,
  kraj: region.replace('hlavní město Prahu', 'Hlavní město Praha'),
  workplaces: {
    [seat]: `Územní pracoviště ${town}`,
    ...(other && { [other]: `Územní pracoviště ${otherTown}` }),
  },
}))
