import './methods.ts'
import { usePortal } from './portal.ts'
import { samplePortal } from './samplePortal.ts'

// until a connection to the real portal takes its place
usePortal(samplePortal())
