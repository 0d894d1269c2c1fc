import './cropPlan.ts'
import './season.ts'
