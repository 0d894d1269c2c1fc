import { answer } from '../../platform/server.ts'
import { ParcelFiles, ParcelFilesApi } from '../data/parcelFiles.ts'

answer(ParcelFilesApi.findByFilters, asked => {
  const found = ParcelFiles.findByFilters(asked)
  return { items: found.fetch(), totalItems: found.count() }
})
