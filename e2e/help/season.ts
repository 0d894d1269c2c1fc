/** This year may have only begun; the last one has all its works. */
export const lastYear = new Date().getFullYear() - 1
/** So the address of a book names it. */
export const LAST_YEAR = `dateFrom=${lastYear}-01-01&dateTo=${lastYear}-12-31`
