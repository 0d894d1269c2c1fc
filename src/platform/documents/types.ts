/** What every document has. */
export type Document = { _id: string } & Record<string, unknown>

/**
 * Equality (null also matches a missing field, a value matches inside a list), or an operator record: $in $nin $ne
 * $exists $gt $gte $lt $lte $elemMatch $all $not $contains $startsWith $alike $geoIntersects; $or $and $nor join
 * conditions. Dotted paths go through records and lists. $contains, $startsWith and $alike (the whole text) see no capitals and diacritics.
 */
export type Selector = { [path: string]: unknown }

export type Sort = Record<string, 1 | -1>

export interface Options {
  sort?: Sort
  skip?: number
  limit?: number
  /** Top-level or dotted fields to give: all 1, or all 0. `_id` always comes along. */
  fields?: Record<string, 0 | 1>
}

export interface Modifier {
  $set?: Record<string, unknown>
  $unset?: Record<string, unknown>
  $inc?: Record<string, number>
  /** A value, or { $each: [...] }. */
  $push?: Record<string, unknown>
  /** A value, or a condition for the entries to take out. */
  $pull?: Record<string, unknown>
}

/** One document's step from one committed state to the next. */
export interface Change {
  collection: string
  id: string
  before?: Document
  after?: Document
}
