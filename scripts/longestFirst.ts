import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** They take long for their size, which is the order that a first run goes by. */
const long = ['large.journey.ts', 'link.journey.ts', 'sweep.test.ts']

/** No long file runs alone at the end. */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isLong = ({ moduleId }: TestSpecification) => long.some(name => moduleId.endsWith(`/${name}`))
    const sorted = await super.sort(files)
    return [...sorted.filter(isLong), ...sorted.filter(file => !isLong(file))]
  }
}
