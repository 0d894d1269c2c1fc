import { randomInt } from 'node:crypto'
import { addDays, dayOf, localInstant } from '../../core/data/dates.ts'
import { companyOf } from '../../eagri/data/portal/portalAccounts.ts'
import { currentCaller, Failure } from '../../platform/data.ts'
import { answer, route } from '../../platform/server.ts'
import { calculateTaxReport, FuelReportPdf, FuelReportPdfApi, REFUND_PDF } from '../data/fuelRefund.ts'
import { fuelBook } from './fuel.ts'
import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'

/** Days and months beyond a year or a month carry over. */
const dayIn = (year: number, month: number, day: number) =>
  localInstant(new Date(Date.UTC(year, month, day)).toISOString().slice(0, 10))

/** It opens a file with a farm's tax figures, so nobody may guess it. */
const newKey = () => Array.from({ length: 40 }, () => randomInt(12).toString(12)).join('')

/** Who claims: the farm's main firm. */
function claimant() {
  const owner = ownerOfFarm()
  const { name = owner?.profile?.name, id, vat, street, city, zip } = companyOf(owner, undefined) ?? {}
  return { name, id, vat, address: [street, [zip, city].filter(Boolean).join(' ')].filter(Boolean).join(', ') }
}

answer(FuelReportPdfApi.getFigures, async ({ year, month }) => {
  const from = dayIn(year, month, 1)
  return calculateTaxReport(await fuelBook({ from, to: dayIn(year, month + 1, 0) }, { ofWholeFarm: true }), from)
})

/** The key of a statement for the month; 0 is January. */
async function statement(year: number, month: number): Promise<string> {
  const report = await FuelReportPdfApi.getFigures.call({ year, month })
  const hash = newKey()
  // each is fetched at once, and nobody knows its key afterwards
  FuelReportPdf.remove({ user_id: currentCaller().userId, created: { $lt: addDays(new Date(), -1) } })
  FuelReportPdf.insert({ hash, report, user: claimant(), month, year })
  return hash
}

answer(FuelReportPdfApi.createPdfReport, ({ year, month }) => statement(year, month))
answer(FuelReportPdfApi.getReport, ({ from }) => {
  const [year = 0, month = 1] = dayOf(from).split('-').map(Number)
  return statement(year, month - 1)
})

function statementOf(hash: string) {
  const found = FuelReportPdf.findOne({ hash, user_id: currentCaller().userId })
  if (!found) throw new Failure(404, 'common.notFound')
  return found
}

answer(FuelReportPdfApi.drawSheet, async key => {
  const { drawStatement } = await import('./fuelRefundPdf.ts')
  return (await drawStatement(statementOf(key))).toString('base64')
})

route('GET', `${REFUND_PDF}:key`, 'signedIn', async (request, reply) => {
  const { key } = request.params as { key: string }
  const { year, month } = statementOf(key)
  const sheet = await FuelReportPdfApi.drawSheet.call(key)
  const name = `vraceni-dane-${year}-${String(month + 1).padStart(2, '0')}.pdf`
  void reply.header('content-disposition', `attachment; filename="${name}"`).header('cache-control', 'no-store')
  return reply.type('application/pdf').send(Buffer.from(sheet, 'base64'))
})
