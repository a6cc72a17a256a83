import { onTestFinished } from 'vitest'
import { serveCloud } from '../../stand-ins/cloud/serve.ts'
import { openCloudState } from '../../stand-ins/cloud/state/cloud-state.ts'
import { tempFolder } from './temp-folder.ts'

/** A cloud in the test's own process, with what it remembers. */
export async function openCloud() {
  const data = tempFolder('cloud')
  const running = await serveCloud(data, {})
  const state = openCloudState(data)
  onTestFinished(async () => {
    state.close()
    await running.close()
  })
  return { data, state, origin: running.origin }
}
