/*
 * Publishes evidences not archived, latest year first, then by name.
 */
import { publish } from '../../platform/server.ts'
import { ManuresReports, ManuresReportsApi } from '../data/manuresReports.ts'

publish(ManuresReportsApi.PUB.ALL, () => ManuresReports.find({ archived: null }, { sort: { year: -1, name: 1 } }))
