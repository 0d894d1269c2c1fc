import './cropPlan.ts'
import './economics/index.ts'
import './season.ts'
