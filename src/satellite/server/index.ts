import './downloads.ts'
import './dynacrop.ts'
import './vultus.ts'
