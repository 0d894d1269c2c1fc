import { as, collection, method, number, record, text } from '../../platform/data.ts'
import { type Bounds, boundsOf, mapSquare, squaresAround } from './mapSquares.ts'
import { areaCode, parcelCode } from './parcelCode.ts'
import { type Plat, PlatsSchema } from './schemas/plats.ts'

export type { Plat }

const of =
  <T>(take: (bounds: Bounds) => T) =>
  (owner: Pick<Plat, 'polygon'>): T =>
    take(boundsOf(owner.polygon))

/** Where a parcel lies, for those who look for it by the place. */
const Placed = PlatsSchema.extend({
  square: text().onSave(of(mapSquare)),
  /** Sorts "10/2" after "9", and building parcels last. */
  place: text().onSave(({ plat_code }: Pick<Plat, 'plat_code'>) => inOrder(plat_code)),
  bounds: record({ west: number(), south: number(), east: number(), north: number() }).onSave(of(bounds => bounds)),
})
const inOrder = (code: string) => code.replace(/\d+/g, digits => digits.padStart(6, '0'))
const ofParcel = { square: 0, bounds: 0, place: 0 } as const

/** A parcel by its id in the cadastre, also one that has never been fetched. */
export const platId = (cuzkId: string): string => cuzkId.padStart(24, '0')
export const cuzkIdOf = (_id: string): string => _id.replace(/^0+/, '')

const parcelsAs = (name: string) =>
  collection(name, Placed, {
    indexes: ['cadastral_area_code,plat_code', 'square', 'cuzk_id_2', 'place'],
    finders: {
      findById(_id: string): Plat | undefined {
        return this.findOne({ _id }, { fields: ofParcel })
      },
      /** One that has ended may have left its code to another. */
      findByCode(plat_code: string, cadastral_area_code: string): Plat | undefined {
        const code = { plat_code: parcelCode(plat_code), cadastral_area_code: areaCode(cadastral_area_code) }
        return this.findOne(code, { fields: ofParcel, sort: { valid_to: 1 } })
      },
      /** With their places, for those who ask about much land at once. */
      inSquares(squares: readonly string[]) {
        return this.find({ square: { $in: [...squares] }, valid_to: null }, { sort: { square: 1 } }).frozen()
      },
      /** Those whose surroundings meet the bounds: of a map's view, or of a field that is to be laid over them. */
      inBounds(bounds: Bounds): readonly Readonly<Plat>[] {
        const { west, south, east, north } = bounds
        const near = {
          square: { $in: squaresAround(bounds) },
          'bounds.west': { $lte: east },
          'bounds.east': { $gte: west },
          'bounds.south': { $lte: north },
          'bounds.north': { $gte: south },
          valid_to: null,
        }
        // by the square, or the whole register would be read in its own order
        return this.find(near, { fields: ofParcel, sort: { square: 1 } }).frozen()
      },
    },
  })

/** The cadastre's parcels as far as somebody has asked for them, the same for every farm. */
export const Plats = parcelsAs('Orvana.Cuzk.Plats')
/** Those of the invented village, which the sample farm alone sees. */
export const SamplePlats = parcelsAs('SampleCadastralParcels')

const seeing = { may: 'real_estates.view', on: 'server' } as const

export const PlatsApi = {
  getPlat: method('Cuzk_Plats_GetPlat', {
    args: [record({ _id: text() })],
    ...seeing,
    gives: as<Plat | undefined>(),
  }),
  /** However the code is written: "st.12" is "st. 12". */
  getPlatByCodeAndCadastralArea: method('Cuzk_Plats_GetPlatByCodeAndCadastralArea', {
    args: [record({ plat_code: text().max(50), cadastral_area_code: text().max(20) })],
    clean: true,
    ...seeing,
    gives: as<Plat | undefined>(),
  }),
}
