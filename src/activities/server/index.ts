/*
 * Loads the server modules of activities for what they set up when imported, such as the answers
 * in inputSearch.ts, and publishes UserActivities.
 */
import { publish } from '../../platform/server.ts'
import { UserActivities, UserActivitiesApi } from '../data/userActivities.ts'
import './catalogueSearch.ts'
import './changes.ts'
import './current.ts'
import './inputSearch.ts'
import './lists.ts'
import './plansOnFields.ts'
import './records.ts'
import './sample/index.ts'
import './selecting.ts'
import './statistics.ts'

publish(UserActivitiesApi.PUB.ALL, () => UserActivities.find())
