import { textTable } from '../../../platform/data.ts'

/** The record books in the order of the page that leads to them; those that say most of themselves stand in one line. */
export const bookNames = [
  'fields_fertilizers',
  'fields_nutrients',
  'base_report',
  'plants_protections',
  'manures',
  'fuel',
  'crops_report',
  'machines',
  'custom_objects',
  'custom_objects_activities',
  'ekosoft',
] as const
export type BookName = (typeof bookNames)[number]
export const bookTitle = textTable('reports.books.', bookNames)

export const bookIcons: Record<BookName, string> = {
  fields_fertilizers: 'grass',
  fields_nutrients: 'science',
  base_report: 'icon-nastroje_pole',
  plants_protections: 'opacity',
  manures: 'pets',
  fuel: 'local_gas_station',
  crops_report: 'icon-plodiny',
  machines: 'icon-stroje',
  custom_objects: 'category',
  custom_objects_activities: 'event_note',
  ekosoft: 'file_download',
}

/** Those that say more of themselves than a sentence. */
export type LongBook = 'fuel' | 'manures' | 'plants_protections'
export const aboutBook = textTable('reports.about.', [
  'fields_fertilizers',
  'fields_nutrients',
  'crops_report',
  'base_report',
  'machines',
  'custom_objects',
  'custom_objects_activities',
  'ekosoft',
])
