import './users.ts'
import './signUp.ts'
import './companies.ts'
import './sample.ts'
