import './boundaries.ts'
import './updateFields.ts'
import './check.ts'
import './lists.ts'
