import js from '@eslint/js'
import prettier from 'eslint-config-prettier/flat'
import vue from 'eslint-plugin-vue'
import { defineConfig } from 'eslint/config'
import tseslint from 'typescript-eslint'
import borders from './scripts/borders.js'

export default defineConfig(
  { ignores: ['dist', 'data', 'node_modules'] },
  js.configs.recommended,
  {
    files: ['**/*.ts', '**/*.vue'],
    extends: [tseslint.configs.recommendedTypeChecked],
    languageOptions: {
      parserOptions: { projectService: true, extraFileExtensions: ['.vue'], tsconfigRootDir: import.meta.dirname },
    },
    rules: {
      '@typescript-eslint/no-unused-vars': 'off', // the compiler says so already
      '@typescript-eslint/no-misused-promises': ['error', { checksVoidReturn: false }],
      '@typescript-eslint/require-await': 'off',
    },
  },
  vue.configs['flat/recommended'],
  {
    files: ['**/*.vue'],
    languageOptions: { parserOptions: { parser: tseslint.parser } },
    rules: {
      'no-undef': 'off',
      'vue/multi-word-component-names': 'off', // many names are given
      'vue/require-default-prop': 'off',
    },
  },
  // data and server need no more of it than the reactivity
  { files: ['src/platform/**/*.ts'], rules: { 'vue/prefer-import-from-vue': 'off' } },
  { files: ['src/**/*.ts', 'src/**/*.vue'], plugins: { house: borders }, rules: { 'house/borders': 'error' } },
  { files: ['**/*.cjs'], languageOptions: { sourceType: 'commonjs', globals: { require: 'readonly', process: 'readonly', console: 'readonly', __dirname: 'readonly' } } },
  { files: ['scripts/*.js', '*.config.js'], languageOptions: { globals: { process: 'readonly' } } },
  prettier,
)
