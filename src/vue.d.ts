// vue-tsc reads components themselves; the linter only knows that they are some.
declare module '*.vue' {
  import type { Component } from 'vue'
  const component: Component
  export default component
}

declare module 'vuex' {
  export * from 'vuex/types/index.d.ts'
}
