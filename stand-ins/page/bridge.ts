import type { ElectronAPI, UsualQuietTime, VelloranAPI } from '../../src/bridge/page-api.ts'

/** What the window gives its page. Only this file names it. */
const given = globalThis as unknown as { electronAPI?: ElectronAPI; velloranAPI?: VelloranAPI }

export const frame = given.electronAPI as ElectronAPI
export const velloran = given.velloranAPI as VelloranAPI
/** False where a browser shows the page by itself. */
export const inWindow = velloran !== undefined

/** Another number than Velloran's own doesn't compile. */
export const USUAL_QUIET_MS: UsualQuietTime = 180_000

type Answer<Member extends keyof VelloranAPI> = VelloranAPI[Member] extends (...given: never) => Promise<infer Told>
  ? Told
  : never
type Good<Record> = Extract<Record, { ok: true }>

export type ProjectsState = Answer<'vaultProjectsState'>
export type Project = ProjectsState['projects'][number]
export type ChangedFile = Good<Answer<'vaultDirty'>>['files'][number]
/** What lies in the folder and can't be saved. */
export type Unsavable = Good<Answer<'vaultDirty'>>['unsavable'][number]
/** What else the copy stands in, beside its changes. */
export type Standing = Good<Answer<'vaultDirty'>>['standing']
export type Save = Answer<'vaultHistoryPage'>['rows'][number]
export type Tally = NonNullable<Answer<'vaultHistoryTally'>>
export type Clash = Answer<'vaultSuperposed'>['open'][number]
export type PastClash = Answer<'vaultSuperposedAll'>['settled'][number]
export type Thread = Good<Answer<'vaultThreads'>>['threads'][number]
export type Entry = Good<Answer<'vaultThreadRead'>>['entries'][number]
/** What was said and did not reach the cloud; `refused` says why it never will. */
export type Unsent = Good<Answer<'vaultThreadsKept'>>['unsent'][number]
export type Claim = Good<Answer<'vaultClaims'>>['claims'][number]
export type FolderEntry = Answer<'browseDir'>['entries'][number]
/** A file that a search found; times in seconds. One that is far lies only in the cloud. */
export type Found = { path: string; isDir: boolean; modified?: number; isFar?: true }
/** What the copy on this computer takes in of its project. */
export type CopyView = Pick<Answer<'vaultViewRulesOf'>, 'mode' | 'paths' | 'entries'>
