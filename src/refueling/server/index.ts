import './hooks.ts'
import './questions.ts'
import './sample/index.ts'
import './stations/index.ts'
