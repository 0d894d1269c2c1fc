import js from '@eslint/js'
import prettier from 'eslint-config-prettier/flat'
import vue from 'eslint-plugin-vue'
import { defineConfig } from 'eslint/config'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import tseslint from 'typescript-eslint'
import borders from './scripts/borders.js'
import { knownComponents } from './scripts/components.js'
import typedParser from './scripts/typedParser.js'

const here = import.meta.dirname

// A file is looked at with the types of its own side, so that linting one folder loads no other. Unit tests do without:
// their types take longer than all the rest, and a forgotten `await` fails them by itself.
const typed = ['data', 'browser', 'server', 'tests'].map(side => {
  const project = `tsconfig.${side}.json`
  const { include, exclude = [] } = JSON.parse(readFileSync(join(here, project), 'utf8'))
  return {
    files: include.map(pattern => [pattern, '**/*.{ts,vue}']),
    ignores: [...exclude, '**/*.test.ts'],
    extends: [tseslint.configs.recommendedTypeCheckedOnly],
    languageOptions: { parser: typedParser, parserOptions: { project } },
    rules: {
      '@typescript-eslint/no-misused-promises': ['error', { checksVoidReturn: false }],
      '@typescript-eslint/require-await': 'off',
      '@typescript-eslint/unbound-method': 'off', // functions in a plain object's table need no `this`
    },
  }
})

export default defineConfig(
  // what builders try their parts on goes when they are done
  { ignores: ['dist', 'data', 'node_modules', '.cache'] },
  js.configs.recommended,
  {
    files: ['**/*.ts', '**/*.vue'],
    extends: [tseslint.configs.recommended],
    // without the names of all libraries: the compiler looks for those that nobody knows
    languageOptions: { parserOptions: { extraFileExtensions: ['.vue'], tsconfigRootDir: here, lib: [] } },
    rules: {
      '@typescript-eslint/no-unused-vars': 'off', // the compiler says so already
      'no-restricted-syntax': [
        'error',
        {
          selector:
            ':matches(ObjectExpression, ArrayExpression, CallExpression, NewExpression) > SpreadElement > :matches(ObjectExpression, ArrayExpression, TSAsExpression > ArrayExpression)',
          message: 'A literal packed into another one hides faults from the types: write its parts out.',
        },
        {
          selector:
            'CallExpression[callee.property.name="set"] > ArrayExpression > SpreadElement > LogicalExpression[left.callee.property.name="get"]',
          message: 'This copies the whole list for each of its entries: `addUnder` puts one at its end.',
        },
      ],
      // an area adds its dialogs to those that the program knows
      '@typescript-eslint/no-empty-object-type': ['error', { allowInterfaces: 'with-single-extends' }],
    },
  },
  typed,
  vue.configs['flat/recommended'],
  {
    files: ['**/*.vue'],
    languageOptions: { parserOptions: { parser: typedParser } },
    rules: {
      'no-undef': 'off',
      'vue/multi-word-component-names': 'off', // many names are given
      'vue/require-default-prop': 'off',
      // the browser would draw nothing in its place, without a word
      'vue/no-undef-components': ['error', { ignorePatterns: knownComponents }],
    },
  },
  // data and server need no more of it than the reactivity
  { files: ['**/*.ts'], rules: { 'vue/prefer-import-from-vue': 'off' } },
  {
    files: ['src/**/*.ts', 'src/**/*.vue'],
    plugins: { house: borders },
    rules: { 'house/borders': 'error', 'house/circles': 'error' },
  },
  {
    files: ['src/**/*.ts', 'src/**/*.vue'],
    ignores: ['src/platform/areas/browser/whenNeeded.ts'],
    rules: {
      'no-restricted-imports': [
        'error',
        {
          name: 'vue',
          importNames: ['defineAsyncComponent'],
          message: 'It never asks again for what could not be fetched; `whenNeeded` of the platform does.',
        },
      ],
    },
  },
  { files: ['src/app/ahead.js'], languageOptions: { globals: { document: 'readonly' } } },
  {
    files: ['src/app/offline/worker.js'],
    languageOptions: {
      globals: Object.fromEntries(
        ['self', 'caches', 'fetch', 'URL', 'Response', 'MessageChannel', 'setTimeout'].map(name => [name, 'readonly']),
      ),
    },
  },
  {
    files: ['**/*.cjs'],
    languageOptions: {
      sourceType: 'commonjs',
      globals: Object.fromEntries(
        ['require', 'process', 'console', 'setInterval', '__dirname'].map(name => [name, 'readonly']),
      ),
    },
  },
  { files: ['scripts/*.js', '*.config.js'], languageOptions: { globals: { process: 'readonly' } } },
  prettier,
)
