/*
 * Starts a test server with one signed-in person and hands back short helpers that store fields,
 * crops and works under that person's id. A field comes first, as crops and works point to it by
 * its id. What was stored is then read back through the fertilizer report, cut down to short
 * strings that a test can compare.
 */
import { Activities } from '../../activities/data/activities.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { asUser } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import type { FertilizerReportRow } from '../data/fertilizerRows.ts'

export const names = {
  wheat: '105',
  barley: '96',
  rye: '112',
  rape: '260',
  maize: '433',
  beet: '2',
  clover: '72',
  soya: '263',
  mustard: '250',
  biogasMaize: '472',
  cloverGrass: '431',
  grass: '424',
}
export type Crop = keyof typeof names
/**
 * A bare day such as 2026-04-01 has ten characters and becomes 08:00 local time; a longer text is
 * taken with the time it carries. Without the added hour JavaScript would read the day as midnight
 * UTC.
 */
export const instant = (time: string) => new Date(time.length > 10 ? time : `${time}T08:00`)

/** What tests of record books write down on a farm, in a few words. */
export async function testFarm() {
  const server = await testServer()
  const jana = await server.person('jana@farma.cz')
  // `feed` names this record by its _id and divides by 0.27 to match CH_N, so change both
  // together: 60 kg of nitrogen gives a dose of about 222 kg/ha, and 27 % of that is 60 again.
  EagriFertilizersNitro.insert({ _id: 'nitrate', NAZ: 'LAV 27', CH_N: 27, KOEFPREP: 1 })

  // without a level of yields crops have no limit of nitrogen
  const VYNOSHLADINA = [{ VYNOSHLADINAKOD: '1', PLATNOSTOD: '2015-01-01' }]
  // Fields given the same code share one soil block; by default each name makes its own.
  const newField = (name: string, size = 10, code = name) =>
    asUser(jana.userId, () => {
      const land_area = {
        IDDPB: code,
        ZKOD: code,
        CTVEREC: '660-1120',
        KULTURA: 'R',
        VYMERA: String(size),
        VYNOSHLADINA,
      }
      return Fields.insert({ name, size, land_area, valid_from: new Date('2015-01-01T00:00') })
    })
  // The last day counts in full, up to its last millisecond. Without `to` no valid_to is written
  // at all, and `more` comes last, so it can replace any value before it.
  const grow = (land_area_id: string, crop: Crop, from: string, to?: string, more: object = {}) =>
    asUser(jana.userId, () =>
      FieldCrops.insert({
        land_area_id,
        crop_name: crop,
        crop_id: names[crop],
        valid_from: new Date(`${from}T00:00`),
        ...(to && { valid_to: new Date(`${to}T23:59:59.999`) }),
        ...more,
      }),
    )
  // Each work lasts two hours from its start; `areas` maps field ids to the area covered.
  const work = (activity_type: string, areas: Record<string, number>, at: string, more: object = {}) =>
    asUser(jana.userId, () =>
      Activities.insert({
        activity_type,
        from_date: instant(at),
        to_date: new Date(instant(at).getTime() + 7_200_000),
        land_areas: Object.entries(areas).map(([land_area_id, covered_area]) => ({ land_area_id, covered_area })),
        ...more,
      }),
    )
  const reap = (areas: Record<string, number>, at: string, product_name?: string) =>
    work('harvesting', areas, at, product_name ? { activity_data: { product_name } } : {})
  /** Kilograms of nitrogen to a hectare. */
  const feed = (areas: Record<string, number>, at: string, nitrogen: number) =>
    work('fertilizing', areas, at, {
      inputs: [
        {
          input_type: 'fertilizer',
          input_id: 'nitrate',
          dose: nitrogen / 0.27,
          dose_unit: 'kg/ha',
          store_item_id: '-1',
        },
      ],
    })

  /** What each crop got, "wheat 60"; nothing before the number where none is known. */
  async function fed(fieldIds: string[], more: object = {}) {
    // `more` may replace the season and the fields too.
    const asked = { season: 2026, fieldIds, ...more }
    const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
    return rows
      .filter(row => row.activities.length)
      .map(({ crop = '', nutrients: { N } }) => `${crop} ${Math.round(N)}`.trim())
  }

  /** The fields of a soil block as its editor saves them. */
  async function arrange(code: string, fields: [name: string, size: number, kept?: string][], day: string) {
    const size = fields.reduce((sum, [, hectares]) => sum + hectares, 0)
    const land_area = { IDDPB: code, ZKOD: code, CTVEREC: '660-1120', KULTURA: 'R', VYMERA: String(size) }
    asUser(jana.userId, () => EagriLandAreas.insert({ size, land_area }))
    // A field with an id is kept and sends no valid_from; one without begins at midnight of `day`.
    const listed = fields.map(([name, size, _id]) => ({
      name,
      size,
      ...(_id ? { _id } : { valid_from: new Date(`${day}T00:00`) }),
    }))
    await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square: '660-1120', fields: listed })
    // The ids come largest field first, not in the order of `fields`, so give different sizes
    // where a test tells them apart by position.
    return Fields.find({ 'land_area.ZKOD': code, valid_to: null, archived: null }, { sort: { size: -1 } }).map(
      field => field._id,
    )
  }

  return { server, jana, newField, grow, work, reap, feed, fed, arrange }
}
