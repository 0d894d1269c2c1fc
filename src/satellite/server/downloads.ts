import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { partsOf } from '../../core/data/geometry/index.ts'
import { zippedShapefile } from '../../core/data/geometry/shapefile.ts'
import { Failure } from '../../platform/data.ts'
import { route } from '../../platform/server.ts'
import { legendColors } from '../data/legendColors.ts'
import { LAYERS } from '../data/zonation.ts'
import { folder, pictureAt, watchedField, zonesAt } from './addresses.ts'
import { colourOf } from './colours.ts'
import { legend, nitrogenLegend, zonesLegend } from './legends.ts'
import { drawField } from './pictures.ts'
import { satellite } from './service.ts'
import { VultusNitrogenSubscriptions } from './subscriptions.ts'
import { zonesOf } from './zones.ts'

/** Places where the crop does poorly get more, the best ones less; the field as a whole gets what was ordered. */
const shares = [1.2, 1.1, 1, 0.9, 0.8]

/** The zones for a spreader's terminal: with the dose of nitrogen, if that is what the address names. */
function download(address: string): Uint8Array {
  const { field, outlines } = zonesAt(address)
  const nitrogen = address.includes('_nitrogen') && VultusNitrogenSubscriptions.findByFieldId(field._id)?.v.nitrogen
  const features = outlines.flatMap((outline, zone) => {
    const dose = nitrogen && { RATE: nitrogen * shares[zone]! }
    return partsOf(outline).map(geometry => ({
      geometry,
      properties: { ZONE: zone + 1, AREA: hectares(geometry), ...dose },
    }))
  })
  return zippedShapefile(nitrogen ? 'dusik' : 'zony', features)
}

route('GET', `${folder}/:field/:provider/:picture`, 'signedIn', (request, reply) => {
  const asked = pictureAt(request.url.split('?')[0]!)
  if (!asked) throw new Failure(404, 'common.notFound')
  void reply.header('cache-control', 'private, max-age=86400')
  if (asked.type === 'json') {
    const features = zonesAt(request.url).outlines.map((geometry, zone) => ({
      type: 'Feature',
      properties: { zone: zone + 1 },
      geometry,
    }))
    return reply.send({ type: 'FeatureCollection', features })
  }
  if (asked.type === 'zip') {
    void reply.header('content-disposition', 'attachment')
    return reply.type('application/zip').send(Buffer.from(download(request.url)))
  }
  const { _id, polygon } = watchedField(asked.fieldId)
  const value = satellite.index(_id, asked.layer, asked.day)
  const colours = legendColors[asked.zones ?? 0]
  const zoneAt = colours && zonesOf(polygon, value, colours.length).zoneAt
  const picture = drawField(polygon, (longitude, latitude) =>
    zoneAt ? colours[zoneAt(longitude, latitude)]! : colourOf(asked.layer, value(longitude, latitude)),
  )
  return reply.type('image/png').send(picture)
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
