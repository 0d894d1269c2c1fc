import './activitiesOnLand.ts'
import './fertilizers.ts'
import './manuresReports.ts'
import './protections.ts'
