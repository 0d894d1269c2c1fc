import './hooks.ts'
import './questions.ts'
