import './filterSets.ts'
import './userSettings.ts'
