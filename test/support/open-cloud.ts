import { onTestFinished } from 'vitest'
import { openCloudState } from '../../stand-ins/cloud/cloud-state.ts'
import { serveCloud } from '../../stand-ins/cloud/serve.ts'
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
