import './fields.ts'
import './sample.ts'
