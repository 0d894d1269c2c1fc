import { cadastralAreas as sampleAreas } from '../../cadastre/data/tables/cadastralAreas.ts'
import { latinise } from '../../platform/data.ts'
import { atStart, download, registerReader, renewRegister, schedule, service, settings } from '../../platform/server.ts'
import { type CadastralArea, useAreaRegister } from '../data/cadastralAreas.ts'
import { areasIn, pricesIn } from './areaLists.ts'

const LIST = 'cadastral-areas.zip'
const areasOf = registerReader(areasIn)
const pricesOf = registerReader(pricesIn)
/** The ministry changes the prices every year, so those of another year are none. */
const pricesFor = (year: number) => pricesOf(`land-prices-${year}.csv`)

type Areas = ReadonlyMap<string, CadastralArea>
const sampled: Areas = new Map(
  sampleAreas.map(({ c_katuz, n_katuz, c_obce, obec_okres, inhabitants }) => [
    c_katuz,
    { c_katuz, n_katuz, plain: latinise(n_katuz), c_obce, obec_okres, kraj: 'Kraj Vysočina', inhabitants },
  ]),
)
const theAreas = service<Areas>('cadastralAreas', {
  title: 'core.cadastralAreas.title',
  real: () => areasOf(LIST),
  sample: sampled,
  lacks: 'core.cadastralAreas.off',
})

const thePrices = service<ReadonlyMap<string, number>>('landPrices', {
  title: 'core.landPrices.title',
  real: () => pricesFor(new Date().getFullYear()),
  sample: new Map(sampleAreas.map(({ c_katuz, price }) => [c_katuz, price])),
  lacks: 'core.landPrices.off',
})

const none: Areas = new Map()
useAreaRegister({
  areas: () => (theAreas.source() === 'off' ? none : theAreas()),
  // this year's may be missing while those of an earlier return are there
  landPrice: (code, year) => (thePrices.source() === 'sample' ? thePrices() : pricesFor(year))?.get(code),
})

/** Fetches the office's list once a month. */
export async function refreshCadastralAreas(): Promise<void> {
  if (settings.registers === 'sample') return
  await renewRegister(LIST, areasOf(LIST) ? 30 : 0, async () => {
    const response = await download(settings.cadastreListUrl, { patience: 60_000 })
    if (!response.ok) throw new Error(`it was answered with ${response.status}`)
    const zip = new Uint8Array(await response.arrayBuffer())
    // one that can't be read takes no other's place
    areasIn(zip)
    return zip
  })
}
atStart(refreshCadastralAreas)
schedule('23 * * * *', refreshCadastralAreas)
