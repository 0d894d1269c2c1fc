// for the linter, which doesn't read components
declare module '*.vue' {
  import type { Component } from 'vue'
  const component: Component
  export default component
}
