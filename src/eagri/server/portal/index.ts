import './methods.ts'
