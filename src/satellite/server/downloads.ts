import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { partsOf } from '../../core/data/geometry/index.ts'
import { zippedShapefile } from '../../core/data/geometry/shapefile.ts'
import { Failure } from '../../platform/data.ts'
import { route } from '../../platform/server.ts'
import { nitrogenDoses } from '../data/doses.ts'
import { legendColors } from '../data/legendColors.ts'
import { LAYERS } from '../data/zonation.ts'
import { folder, pictureAt, zonesAt } from './addresses.ts'
import { colourOf } from './colours.ts'
import { legend, nitrogenLegend, zonesLegend } from './legends.ts'
import { drawField } from './pictures.ts'
import { satellite } from './service.ts'
import { VultusNitrogenSubscriptions } from './subscriptions.ts'
import { zonesOf } from './zones.ts'

/** The zones for a spreader's terminal: with the dose of nitrogen, if that is what the address names. */
function download(address: string): Uint8Array {
  const { field, model, outlines } = zonesAt(address)
  const nitrogen = model === 'nitrogen' ? VultusNitrogenSubscriptions.findByFieldId(field._id)?.v.nitrogen : undefined
  const doses = nitrogen && nitrogenDoses(nitrogen, outlines.map(hectares))
  const features = outlines.flatMap((outline, zone) =>
    partsOf(outline).map(geometry => ({
      geometry,
      properties: { ZONE: zone + 1, AREA: hectares(geometry), ...(doses && { RATE: doses[zone]! }) },
    })),
  )
  return zippedShapefile(nitrogen ? 'dusik' : 'zony', features)
}

function picture(address: string): Buffer {
  const { field, layer, day, zones } = pictureAt(address)
  const { _id, polygon } = field
  const value = satellite.index(_id, layer, day)
  const colours = legendColors[zones ?? 0]
  const zoneAt = colours && zonesOf(polygon, value, colours.length).zoneAt
  return drawField(polygon, (longitude, latitude) =>
    zoneAt ? colours[zoneAt(longitude, latitude)]! : colourOf(layer, value(longitude, latitude)),
  )
}

const outlinesAt = (address: string) => ({
  type: 'FeatureCollection',
  features: zonesAt(address).outlines.map((geometry, zone) => ({
    type: 'Feature',
    properties: { zone: zone + 1 },
    geometry,
  })),
})

route('GET', `${folder}/:field/:provider/:picture`, 'signedIn', (request, reply) => {
  const address = request.url.split('?')[0]!
  const { type } = pictureAt(address)
  const answers = {
    png: () => reply.type('image/png').send(picture(address)),
    json: () => reply.send(outlinesAt(address)),
    zip: () =>
      reply
        .header('content-disposition', 'attachment')
        .type('application/zip')
        .send(Buffer.from(download(address))),
  }
  // the doses of a download follow the amount that was ordered last
  if (type !== 'zip') void reply.header('cache-control', 'private, max-age=86400')
  return answers[type]()
})

/** The legends keep their old addresses; they are drawn as high as there is room, so that their words can be read. */
const legends = new Map<string, (height: number) => string>([
  ...LAYERS.map(layer => [layer.toLowerCase(), (height: number) => legend(layer, height)] as const),
  ['zoning', zonesLegend],
  ['nitrogen', nitrogenLegend],
])
route('GET', '/images/dynacrop-cmaps/:legend', 'everyone', (request, reply) => {
  const { legend: name } = request.params as { legend: string }
  const draw = legends.get(/^cmap_(\w+)\.png$/.exec(name)?.[1] ?? '')
  if (!draw) throw new Failure(404, 'common.notFound')
  const { height } = request.query as { height?: string }
  return reply.type('image/svg+xml').send(draw(Math.min(420, Math.max(120, Number(height) || 420))))
})
