import { hostname } from 'node:os'
import { shareLink } from '../cloud/share-links.ts'
import { vaultBaseFor } from '../engine/vault-address.ts'
import { slugFor } from './cloud-address.ts'
import type { ProjectRecord } from './project-record.ts'
import { recordAt } from './projects-file.ts'

const SHOWN = ['hostedUrl', 'cloudDeletedAt', 'cloudDeletedUntil', 'remoteGoneAt', 'vaultAt', 'region'] as const

type ShareInfo = {
  url: string
  host: string
  homeRegion?: string
} & Pick<ProjectRecord, (typeof SHOWN)[number]>

/** Where a project is, or would be, in the cloud; undefined when there is no such project. */
export function getShareInfo(path: string): ShareInfo | undefined {
  const record = recordAt(path)
  if (!record) return undefined
  const mode = record.shareMode === 'snapshot' ? '?mode=snapshot' : ''
  return {
    url: `${vaultBaseFor(path)}/${slugFor(path)}${mode}`,
    host: hostname(),
    // A push alone notes no link.
    ...(record.vaultAt && { hostedUrl: shareLink(slugFor(path)) }),
    ...Object.fromEntries(SHOWN.filter(name => record[name] !== undefined).map(name => [name, record[name]])),
    ...(record.home?.region && { homeRegion: record.home.region }),
  }
}
