import './departments.ts'
import './sample.ts'
