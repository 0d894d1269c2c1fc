import './byList.ts'
import './check.ts'
import './lists.ts'
