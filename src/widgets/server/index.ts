import './attachments.ts'
import './filterSets.ts'
import './userSettings.ts'
