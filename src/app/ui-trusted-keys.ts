import { isDevelopmentBuild } from '../vault/cloud/origins.ts'
import type { UiTrust } from './ui-manifest.ts'

declare const __UI_SIGNING_KEYS__: string | undefined
declare const __UI_ROOT_KEY__: string | undefined

/**
 * The makers' public keys, written into a release when it is built, several with commas between them. A build without
 * them takes an interface from nobody; one for development from the cloud that it was pointed at.
 */
export function uiTrust(): UiTrust {
  const { VELLORAN_UI_SIGNING_KEYS: signing, VELLORAN_UI_ROOT_KEY: root } = isDevelopmentBuild() ? process.env : {}
  const built = typeof __UI_SIGNING_KEYS__ === 'string' ? __UI_SIGNING_KEYS__ : ''
  const builtRoot = typeof __UI_ROOT_KEY__ === 'string' ? __UI_ROOT_KEY__ : ''
  return { signing: (signing ?? built).split(',').filter(Boolean), root: root ?? builtRoot }
}
