// What rules, records and computations use of the platform, in the browser and on the server alike.
export * from './texts/texts.ts'
