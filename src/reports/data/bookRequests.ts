/*
 * Turns the filters of a book's panel into what its request asks for. Small readers make undefined
 * of whatever is not chosen, and given then drops those keys, so a request holds only real
 * restrictions. The books of protections, fertilizers and land work share cropsAsked and add their
 * own keys; the others pick theirs directly.
 */
import { ALL } from '../../widgets/data/filterList.ts'
import type { Filters } from '../../widgets/data/filters.ts'
import { calendarYear } from './manures.ts'

const day = (value: unknown) => (value instanceof Date ? value : undefined)
/**
 * An empty list means no restriction, so it must not be sent as a choice of nothing. The items
 * themselves aren't checked.
 */
const texts = (value: unknown) => (Array.isArray(value) && value.length ? (value as string[]) : undefined)
const text = (value: unknown) => (typeof value === 'string' && value && value !== ALL ? value : undefined)
/**
 * Only undefined is dropped; null, 0 and false would stay.
 */
const given = <T extends object>(asked: T) =>
  Object.fromEntries(Object.entries(asked).filter(([, value]) => value !== undefined)) as T

const products = (filters: Filters) =>
  texts(filters.inputItems) as { _id?: string; type?: string; title?: string }[] | undefined

/** What every record book of crops asks the server for, out of the filters that stand in its panel. */
const cropsAsked = (filters: Filters) => ({
  season: (day(filters.dateTo) ?? day(filters.dateFrom) ?? new Date()).getFullYear(),
  customer: text(filters.customer),
  from: day(filters.dateFrom),
  to: day(filters.dateTo),
  machinesIds: texts(filters.machines),
  fieldIds: texts(filters.fields),
  inputItems: products(filters),
  cropNames: texts(filters.crops),
})
/**
 * The same list goes out as activityType or activityTypes, depending on the request, so the keys
 * can't be unified here alone.
 */
const types = (filters: Filters) => texts(filters.multipleActivityTypes)
const drivers = (filters: Filters) => texts(filters.multipleDrivers)

/**
 * The season is the year of the period's last day, else of its first, else the current one:
 * 2023-09-01 to 2024-05-31 asks for 2024.
 */
export const protectionsAsked = (filters: Filters) => given({ ...cropsAsked(filters), driverId: drivers(filters) })
export const fertilizersAsked = (filters: Filters) =>
  given({
    ...cropsAsked(filters),
    activityType: types(filters),
    driverId: drivers(filters),
    districts: texts(filters.districts),
  })
export const landWorkAsked = (filters: Filters) =>
  given({
    ...cropsAsked(filters),
    activityTypes: types(filters),
    driverIds: drivers(filters),
    department: text(filters.department),
    activityGroup: text(filters.activityGroup),
  })
export const cropSequenceAsked = (filters: Filters) =>
  given({
    customer: text(filters.customer),
    from: day(filters.dateFrom),
    to: day(filters.dateTo),
    fieldIds: texts(filters.fields),
    districts: texts(filters.districts),
    cropNames: texts(filters.crops),
    datePlantingFrom: day(filters.datePlantingFrom),
    datePlantingTo: day(filters.datePlantingTo),
    dateHarvestingFrom: day(filters.dateHarvestingFrom),
    dateHarvestingTo: day(filters.dateHarvestingTo),
  })
/**
 * The period comes from the season alone; dateFrom and dateTo are not read.
 */
export const manuresAsked = (filters: Filters) =>
  given({ customer: text(filters.customer), ...calendarYear(Number(filters.season)) })
export const objectWorksAsked = (filters: Filters) =>
  given({
    from: day(filters.dateFrom),
    to: day(filters.dateTo),
    activityType: types(filters),
    inputItems: products(filters),
    customObjects: texts(filters.customObjects),
  })
export const objectsAsked = (filters: Filters) => given({ custom_object_type_id: text(filters.customObjectTypeId) })
