import { randomInt } from 'node:crypto'
import { addDays, dayOf, localInstant } from '../../core/data/dates.ts'
import type { CompanyItem } from '../../eagri/data/portal/companiesApi.ts'
import { companyOf } from '../../eagri/data/portal/portalAccounts.ts'
import { ownFirmNamed, ownFirms } from '../../fields/data/ownFirms.ts'
import { currentCaller, Failure } from '../../platform/data.ts'
import { answer, route } from '../../platform/server.ts'
import { calculateTaxReport, FuelReportPdf, FuelReportPdfApi, REFUND_PDF } from '../data/fuelRefund.ts'
import { firmNamed } from './firms.ts'
import { fuelBook } from './fuel.ts'
import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'

/** Days and months beyond a year or a month carry over. */
const dayIn = (year: number, month: number, day: number) =>
  localInstant(new Date(Date.UTC(year, month, day)).toISOString().slice(0, 10))

/** It opens a file with a farm's tax figures, so nobody may guess it. */
const newKey = () => Array.from({ length: 40 }, () => randomInt(12).toString(12)).join('')

/** Each of a farm's several firms claims for its own land. A farm that has but one claims for all. */
function claimingFirm(asked: string | undefined): string | undefined {
  const firms = ownFirms().map(({ name }) => name)
  const named = ownFirmNamed(asked)
  if (named) return named.name
  if (asked && firms.length) throw new Failure(404, 'common.notFound')
  const main = companyOf(ownerOfFarm(), undefined)
  return firms.find(name => firmNamed(name)?._id === main?._id) ?? firms[0]
}

/** Without a firm of its own name it is the farm's main one. */
function claimant(firm: string | undefined) {
  const owner = ownerOfFarm()
  const company: Partial<CompanyItem> | undefined = firm ? firmNamed(firm) : companyOf(owner, undefined)
  const { name = firm ?? owner?.profile?.name, id, vat, street, city, zip } = company ?? {}
  return { name, id, vat, address: [street, [zip, city].filter(Boolean).join(' ')].filter(Boolean).join(', ') }
}

answer(FuelReportPdfApi.getFigures, async ({ year, month, firm }) => {
  const from = dayIn(year, month, 1)
  const customer = claimingFirm(firm)
  const asked = { from, to: dayIn(year, month + 1, 0), ...(customer && { customer }) }
  return calculateTaxReport(await fuelBook(asked, { ofWholeFarm: true }), from)
})

/** The key of a statement for the month; 0 is January. */
async function statement(year: number, month: number, asked?: string): Promise<string> {
  const firm = claimingFirm(asked)
  const report = await FuelReportPdfApi.getFigures.call({ year, month, ...(firm && { firm }) })
  const hash = newKey()
  // each is fetched at once, and nobody knows its key afterwards
  FuelReportPdf.remove({ user_id: currentCaller().userId, created: { $lt: addDays(new Date(), -1) } })
  FuelReportPdf.insert({ hash, report, user: claimant(firm), month, year, ...(firm && { firm }) })
  return hash
}

answer(FuelReportPdfApi.createPdfReport, ({ year, month, firm }) => statement(year, month, firm))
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
