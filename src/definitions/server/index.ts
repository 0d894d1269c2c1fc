/*
 * Publishes the custom object types by a query without a selector.
 */
import { publish } from '../../platform/server.ts'
import { CustomObjectTypes, CustomObjectTypesApi } from '../data/customObjectTypes.ts'

publish(CustomObjectTypesApi.PUB.ALL, () => CustomObjectTypes.find())
