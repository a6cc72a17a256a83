import { watchFile } from 'node:fs'
import { readableText } from '../base/readable-text.ts'
import { joinedFile } from '../install/local-cloud-address.ts'

const LOOK_MS = 1000

/**
 * For whoever is let into somebody else's cloud while Velloran runs, or leaves it: this process asks the cloud that
 * it was started with, where there is nothing of what they were invited to.
 */
export function restartAtOtherCloud(restart: () => void): void {
  const file = joinedFile()
  const begun = readableText(file)
  watchFile(file, { persistent: false, interval: LOOK_MS }, () => {
    if (readableText(file) !== begun) restart()
  })
}
