import './grownCrops.ts'
import './insurance.ts'
import './pricedMoves.ts'
import './sample.ts'
