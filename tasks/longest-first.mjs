import { BaseSequencer } from 'vitest/node'

/** The journeys through the whole program take longest: begun last, each would run on alone. */
export default class LongestFirst extends BaseSequencer {
  async sort(files) {
    const isJourney = ({ moduleId }) => /[\\/]test[\\/](?!support)/.test(moduleId)
    const sorted = await super.sort(files)
    return [...sorted.filter(isJourney), ...sorted.filter(file => !isJourney(file))]
  }
}
