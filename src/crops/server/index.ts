import './cropPlan.ts'
import './planFields.ts'
import './season.ts'
