import './answers.ts'
import './files.ts'
import './publications.ts'
