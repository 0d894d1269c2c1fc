import './appLogs.ts'
import './companies.ts'
import './sample.ts'
