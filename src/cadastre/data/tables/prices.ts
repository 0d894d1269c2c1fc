/** Kč for an extract that a program reads, as decree 358/2013 has them. What is paid is told with each extract. */
export const pricePerExtract = { plat_detail: 10, property_sheet: 100 } as const
