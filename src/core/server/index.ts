import './ares.ts'
import './cadastralAreas.ts'
import './geoIntersects.ts'
