// Decree 377/2013: what manure animals give in a year, by livestock unit and stall. The figures are estimates until the
// decree's own can be entered.

interface AnimalCategory {
  _id: string
  name: string
  /** Words by which the register's feeding categories are known to belong here. */
  words: readonly string[]
  /** Tonnes a year, by the values of the stall types. */
  facts: Readonly<Record<number, number>>
  /** With litter, and without. */
  manure: readonly [string, string?]
}

const row = (
  _id: string,
  name: string,
  words: string,
  [daily, deep, none]: readonly [number, number, number?],
  ...manure: [string, string?]
): AnimalCategory => ({
  _id,
  name,
  words: words.split('|'),
  manure,
  facts: none ? { 1: daily, 2: deep, 3: none } : { 1: daily, 2: deep },
})

const cattle = ['Hnůj skotu', 'Kejda skotu'] as const
const pigs = ['Hnůj prasat', 'Kejda prasat'] as const
const sheep = ['Hnůj ovcí a koz'] as const
const poultry = ['Hnůj drůbeže s podestýlkou', 'Kejda drůbeže'] as const

/** The first that has one of its words in a feeding category's name takes it, so the order counts. */
export const animalCategories: readonly AnimalCategory[] = [
  row('sows', 'Prasnice, prasničky a kanci', 'prasni|kanec|kanc', [8, 11, 14], ...pigs),
  row('piglets', 'Selata a předvýkrm', 'selat|sele|předvýkrm|běhoun', [9, 12, 17], ...pigs),
  row('sucklerCows', 'Krávy bez tržní produkce mléka', 'bez tržní produkce|btpm|masná kráv', [11.5, 15, 18], ...cattle),
  row('dairyCows', 'Dojnice', 'dojn|kráv', [13, 17.5, 21], ...cattle),
  row('calves', 'Telata do 6 měsíců', 'tele|telat', [11, 14, 16], ...cattle),
  row('heifers', 'Jalovice nad 6 měsíců', 'jalov', [11, 14.5, 16.5], ...cattle),
  row('bulls', 'Býci a výkrm skotu nad 6 měsíců', 'býk|býc|volk|výkrm skotu', [11, 14, 16], ...cattle),
  row('sheep', 'Ovce', 'ovce|ovcí|beran|jehn|jehň|bahni', [9.5, 9.5], ...sheep),
  row('goats', 'Kozy', 'koz|kůzl', [9.5, 9.5], ...sheep),
  row('horses', 'Koně', 'kůň|koně|koní|klis|hřeb|hříb', [10, 11], 'Hnůj koní'),
  row('layers', 'Nosnice a kuřice', 'nosnic|kuřic|slepic', [10, 10, 16], ...poultry),
  row('broilers', 'Brojleři', 'brojler|kuřat', [8, 8], poultry[0]),
  row('turkeys', 'Krůty', 'krůt|krocan', [8, 8], poultry[0]),
  row('waterfowl', 'Kachny a husy', 'kach|hus', [12, 12], poultry[0]),
  row('fattenPigs', 'Prasata ve výkrmu', 'prasat|prase|výkrm', [8, 11.5, 15.5], ...pigs),
]

/** What animals leave on a pasture: tonnes a year by livestock unit, and kilograms of nutrients in a tonne. */
export const grazingManures = [
  { of: ['dairyCows', 'sucklerCows', 'calves', 'heifers', 'bulls'], tonnes: 19, n: 3.2, p2o5: 1.5, k2o: 4.8 },
  { of: ['sheep', 'goats'], tonnes: 9, n: 7.6, p2o5: 3.7, k2o: 10.4 },
  { of: ['horses'], tonnes: 10, n: 5.2, p2o5: 3.2, k2o: 7.3 },
  { of: ['piglets', 'fattenPigs', 'sows'], tonnes: 14, n: 5.0, p2o5: 3.0, k2o: 2.3 },
  { of: ['layers', 'broilers', 'turkeys', 'waterfowl'], tonnes: 13, n: 9.6, p2o5: 6.4, k2o: 3.8 },
] as const
