/*
 * Draws a stored tax refund statement as an A4 PDF and returns it as a buffer, without writing a
 * file. Loading the module sets pdfmake's fonts and access rules, which then hold for every
 * document made with it in this process. drawStatement comes after that and only lays out figures
 * that were calculated before; it computes none itself.
 */
import { dirname } from 'node:path'
import { fileURLToPath } from 'node:url'
import pdfmake from 'pdfmake'
import type { Content } from 'pdfmake/interfaces.js'
import { type DocumentOf, textTable } from '../../platform/data.ts'
import type { FuelReportPdf } from '../data/fuelRefund.ts'

/**
 * The fonts are found through the installed package, so the directory in which the server was
 * started doesn't matter.
 */
const fonts = dirname(fileURLToPath(import.meta.resolve('pdfmake/fonts/Roboto/Roboto-Regular.ttf')))
// Only normal and bold are registered, so italic text would fail for want of a font.
pdfmake.setFonts({ Roboto: { normal: `${fonts}/Roboto-Regular.ttf`, bold: `${fonts}/Roboto-Medium.ttf` } })
pdfmake.setUrlAccessPolicy(() => false)
// The font directory has to pass, since both files are read from there for a document.
pdfmake.setLocalAccessPolicy(path => path.startsWith(fonts))

const text = textTable('reports.refund.', [
  'title',
  'month',
  'id',
  'vat',
  'area',
  'consumption',
  'rate',
  'amount',
  'office',
  'day',
  'signature',
  'rateNote',
  'unknownRate',
  'worksNote',
  'firmNote',
])

/** Hard spaces keep a number with its unit. */
const figure = (name: string, value: string, bold = false) => [
  { text: name, bold },
  { text: value, alignment: 'right' as const, bold },
]
/** What isn't known is written by hand. */
const kc = (amount = '. . . . . . . . . .') => `${amount}\u00a0Kč`
/**
 * The line is drawn 13 points below the top of its row, about at the foot of the 11-point label
 * beside it.
 */
const toFillIn = (name: string): Content => ({
  columns: [
    { width: 70, text: `${name}:` },
    { width: 260, canvas: [{ type: 'line', x1: 0, y1: 13, x2: 260, y2: 13, lineWidth: 0.5 }] },
  ],
  margin: [0, 0, 0, 16],
})

/** The figures that a farm copies into its claim, on one sheet that it can sign. */
export function drawStatement({ report, user, firm }: DocumentOf<typeof FuelReportPdf>): Promise<Buffer> {
  const { name, address, id, vat } = user
  // Missing numbers drop out before joining, so a firm with an id but no vat gets no stray comma.
  const numbers = [id && `${text('id')}: ${id}`, vat && `${text('vat')}: ${vat}`].filter(Boolean).join(', ')
  // Month and year are taken from the report, as the record's own month counts from 0. An
  // undefined rate or amount prints as the dots of kc, and without a rate the note below changes
  // to unknownRate too.
  return pdfmake
    .createPdf({
      info: { title: `${text('title')} ${report.month} ${report.year}` },
      pageSize: 'A4',
      pageMargins: [57, 57, 57, 57],
      defaultStyle: { fontSize: 11, lineHeight: 1.25 },
      content: [
        { text: text('title'), fontSize: 17, bold: true },
        { text: text('month', { month: report.month, year: report.year }), fontSize: 14, margin: [0, 0, 0, 20] },
        ...(name ? [{ text: name, bold: true }] : []),
        ...[address, numbers].filter(Boolean).map(line => ({ text: line! })),
        {
          margin: [0, 20, 0, 20],
          layout: { vLineWidth: () => 0, hLineWidth: () => 0.5, hLineColor: () => '#aaaaaa' },
          table: {
            widths: ['*', 'auto'],
            body: [
              figure(text('area'), `${report.area}\u00a0ha`),
              figure(text('consumption'), `${report.consumption}\u00a0l`),
              figure(text('rate'), kc(report.tax_back_rate)),
              figure(text('amount'), kc(report.tax_back_amount), true),
            ],
          },
        },
        { text: firm ? text('firmNote', { firm }) : text('worksNote'), fontSize: 9 },
        { text: text(report.tax_back_rate ? 'rateNote' : 'unknownRate'), fontSize: 9, margin: [0, 0, 0, 32] },
        ...[text('office'), text('day'), text('signature')].map(toFillIn),
      ],
    })
    .getBuffer()
}
