import { pageOptions } from '../../core/data/listRequest.ts'
import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import { as, type Doc, FileCollection, list, method, ownedWhere, type StoredFile, text } from '../../platform/data.ts'

const asked = PaginationSchema.extend({ context: list(text().max(100)).max(10).optional() })

/** Outlines of land that farmers have uploaded; `meta.source` tells whether as "fields" or as "land_areas". */
export const ParcelFiles = Object.assign(
  new FileCollection('Orvana.FS.ParcelShapefiles', '/parcel-files', {
    see: 'fields.view',
    change: 'fields.edit',
    record: null,
  }),
  {
    /** A page of the caller's and his farm's files. */
    findByFilters({ context, ...page }: Doc<typeof asked>) {
      const ofSource = context?.length ? { 'meta.source': { $in: context } } : {}
      return ParcelFiles.find(ownedWhere({ deleted: { $in: [null, false] }, ...ofSource }), pageOptions(page))
    },
  },
)

export const ParcelFilesApi = {
  findByFilters: method('Orvana_Fs_FindParcelFilesByFilters', {
    args: [asked],
    clean: true,
    may: 'fields.view',
    on: 'server',
    gives: as<{ items: StoredFile[]; totalItems: number }>(),
  }),
}
