import { number, record } from '../../../platform/data.ts'

/** Laboratory values of a lot of grain. */
export const ProductQualitySchema = record({
  moisture: number().optional().label('packages.product-quality.moisture'),
  go_test: number().optional().label('packages.product-quality.go_test'),
  sds_test: number().optional().label('packages.product-quality.sds_test'),
  falling_number: number().optional().label('packages.product-quality.falling_number'),
  volume_weight: number().optional().label('packages.product-quality.volume_weight'),
})
