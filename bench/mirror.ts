// In the browser's mirror: a change that a live query over 20,000 documents does not match, and the query run anew.
import { computed, effect } from '@vue/reactivity'
import { collection, date, number, record, text } from '../src/platform/data.ts'
import { setSent, startMirror } from '../src/platform/documents/browser/mirror.ts'

// Fills the mirror, keeps one live query open, and times a change to a document outside that query
// and then the query fetched directly. Only the computed value raises the counter, so a count of 1
// at the end proves that none of the changes made it evaluate again.
startMirror()
const Works = collection('Bench.Works', record({ company_id: text(), field: text(), date: date(), size: number() }))
for (let i = 0; i < 20_000; i++)
  setSent(Works.name, `w${i}`, () => ({
    _id: `w${i}`,
    company_id: 'farm',
    field: `field${i % 500}`,
    date: new Date(i * 1e6),
    size: i,
  }))

const ask = () => Works.find({ field: 'field7', size: { $gte: 100 } }, { sort: { date: -1 } }).fetch()
let runs = 0
const live = computed(() => (runs++, ask()))
// A computed value is lazy: without this reader the counter would stay 0 and the check below would
// throw.
effect(() => void live.value)

const time = (rounds: number, work: (i: number) => void) => {
  const begun = performance.now()
  for (let i = 0; i < rounds; i++) work(i)
  return ((performance.now() - begun) * 1000) / rounds
}
/**
 * w3 has field3, so it stays outside the query whatever its size.
 */
const change = (i: number) => setSent(Works.name, 'w3', former => ({ ...former!, size: i }))
time(5000, change)
time(50, ask)
const unmatched = time(20_000, change)
const anew = time(200, ask)
if (runs !== 1) throw new Error('The query was run anew')
console.log(`a change that does not match ${unmatched.toFixed(2)} µs, the query anew ${anew.toFixed(0)} µs`)
console.log(`ratio 1 : ${(anew / unmatched).toFixed(0)} (at least 200)`)
