/** A list whole, as people read it. */
export const wholeList = { page: 1, itemsPerPage: 0, sortBy: ['name'], sortDesc: [false] }
