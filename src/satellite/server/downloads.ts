/*
 * Answers requests for a field's satellite pictures, zone outlines and zone archives, and for the
 * legends beside them. The type that `pictureAt` reads from the address picks the entry of
 * `answers`, which makes the body and names its content type. Outlines and archives both start
 * from `zonesAt`, whereas a picture is drawn either from the layer's stored colours or from zones
 * worked out for it.
 */
import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { dayOf } from '../../core/data/dates.ts'
import { partsOf } from '../../core/data/geometry/index.ts'
import { zippedShapefile } from '../../core/data/geometry/shapefile.ts'
import { Failure } from '../../platform/data.ts'
import { route, whenFree } from '../../platform/server.ts'
import { nitrogenDoses } from '../data/doses.ts'
import { legendColors } from '../data/legendColors.ts'
import { LAYERS } from '../data/zonation.ts'
import { folder, pictureAt, zonedValues, zonesAt } from './addresses.ts'
import { legend, nitrogenLegend, zonesLegend } from './legends.ts'
import { drawField } from './pictures.ts'
import { coloursOf } from './stored.ts'
import { VultusNitrogenSubscriptions } from './subscriptions.ts'
import { zonesOf } from './zones.ts'

/** The zones for a spreader's terminal: with the dose of nitrogen, if that is what the address names. */
function download(address: string): Uint8Array {
  const { field, model, outlines } = zonesAt(address)
  // Without a subscription for the field, RATE is left out and the archive gets the plain name.
  const nitrogen = model === 'nitrogen' ? VultusNitrogenSubscriptions.findByFieldId(field._id)?.v.nitrogen : undefined
  const doses = nitrogen && nitrogenDoses(nitrogen, outlines.map(hectares))
  // Doses are worked out from the hectares of whole zones, so all parts of a zone share one RATE,
  // while AREA is that of the single part.
  const features = outlines.flatMap((outline, zone) =>
    partsOf(outline).map(geometry => ({
      geometry,
      properties: { ZONE: zone + 1, AREA: hectares(geometry), ...(doses && { RATE: doses[zone]! }) },
    })),
  )
  return zippedShapefile(nitrogen ? 'dusik' : 'zony', features)
}

function picture(address: string): Buffer {
  const asked = pictureAt(address)
  const { field, layer, day, zones } = asked
  // Where the table has no colours for this number of zones, the layer itself is drawn.
  const colours = legendColors[zones ?? 0]
  if (!colours) return drawField(field.polygon, coloursOf(field, dayOf(day), layer))
  const { zoneAt } = zonesOf(field.polygon, zonedValues(asked), colours.length)
  // A place outside the zones becomes index -1, which holds no colour.
  return drawField(field.polygon, (longitude, latitude) => colours[zoneAt(longitude, latitude) ?? -1])
}

/**
 * Zones count from 1, as ZONE does in the archive, so that both name the same zone alike.
 */
const outlinesAt = (address: string) => ({
  type: 'FeatureCollection',
  features: zonesAt(address).outlines.map((geometry, zone) => ({
    type: 'Feature',
    properties: { zone: zone + 1 },
    geometry,
  })),
})

const answers = {
  png: (address: string) => ({ answer: picture(address), kind: 'image/png' }),
  json: (address: string) => ({ answer: outlinesAt(address), kind: 'application/json' }),
  zip: (address: string) => ({ answer: Buffer.from(download(address)), kind: 'application/zip' }),
}

route('GET', `${folder}/:field/:provider/:picture`, 'signedIn', async (request, reply) => {
  const address = request.url.split('?')[0]!
  const { type } = pictureAt(address)
  await whenFree()
  const { answer, kind } = answers[type](address)
  // the doses of a download follow the amount that was ordered last
  if (type === 'zip') void reply.header('content-disposition', 'attachment')
  else void reply.header('cache-control', 'private, max-age=86400')
  return reply.type(kind).send(answer)
})

/** The legends keep their old addresses; they are drawn as high as there is room, so that their words can be read. */
const legends = new Map<string, (height: number) => string>([
  ...LAYERS.map(layer => [layer.toLowerCase(), (height: number) => legend(layer, height)] as const),
  ['zoning', zonesLegend],
  ['nitrogen', nitrogenLegend],
])
route('GET', '/images/dynacrop-cmaps/:legend', 'everyone', (request, reply) => {
  const { legend: name } = request.params as { legend: string }
  // The name `cmap_nitrogen.png` gives `nitrogen`. Keys are in lower case and the lookup minds
  // case; a name of another shape ends in the 404 below.
  const draw = legends.get(/^cmap_(\w+)\.png$/.exec(name)?.[1] ?? '')
  if (!draw) throw new Failure(404, 'common.notFound')
  const { height } = request.query as { height?: string }
  // A height of 50 becomes 120 and 1000 becomes 420; one that is missing, zero or no number
  // becomes 420.
  return reply.type('image/svg+xml').send(draw(Math.min(420, Math.max(120, Number(height) || 420))))
})
