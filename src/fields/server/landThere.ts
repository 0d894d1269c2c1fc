import { KnownLand, landSince } from '../data/countedTwice.ts'
import { Fields } from '../data/fields.ts'

/** Outlines that are read at once: of long ones a hundred hold up everybody else. */
const PAGE = 20

/** The land that the farm has had since a day, read in pieces between which others have their turn. */
export async function landThere(since: Date): Promise<KnownLand> {
  const land = new KnownLand()
  const asked = landSince(since)
  for (let skip = 0; ; skip += PAGE) {
    const fields = Fields.find(asked, {
      fields: { name: 1, polygon: 1, size: 1 },
      sort: { _id: 1 },
      skip,
      limit: PAGE,
    })
    const page = fields.fetch()
    for (const field of page) land.add(field)
    if (page.length < PAGE) return land
    await new Promise(resolve => setImmediate(resolve))
  }
}
