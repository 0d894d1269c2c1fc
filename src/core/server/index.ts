import './ares.ts'
