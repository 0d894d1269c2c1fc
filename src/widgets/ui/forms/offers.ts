// What other areas may use of the forms.
export type { Search } from './inputs.ts'
export * from './options.ts'
export { default as SchemaField } from './SchemaField.vue'
export { default as SchemaForm } from './SchemaForm.vue'
