import './ares.ts'
import './geoIntersects.ts'
