import type { Region } from '../cloud/regions.ts'

/** What a person may do to a project's cloud copy. */
export type May = { delete: boolean; access: boolean; rename: boolean; people: boolean }

/** One project of this user. Times are milliseconds since 1970; fields that this build does not know are kept. */
export type ProjectRecord = {
  /** The project folder, absolute and resolved: the identity of the record. */
  path: string
  name: string
  addedAt: number
  /** Saves are made by themselves after the quiet time. */
  autoVersion?: boolean
  shareMode?: string
  /** The quiet time before an automatic save. */
  idleMs?: number
  /** Each automatic save is pushed, and the copy follows the vault. */
  autoPush?: true
  openedAt?: number
  lastTab?: ProjectTab
  icon?: string
  iconSeed?: string
  /** The repository id as last recorded; only 32 lower-case hex digits count. */
  repoId?: string
  /** The project has a cloud copy in the vault since then: it is published exactly when this is set. */
  vaultAt?: number
  hostedUrl?: string
  hostedAt?: number
  sharedAt?: number
  /** The cloud address came from a link or an adoption, not from here. */
  slugFromLink?: true
  region?: string
  /** Where an unpublished project is meant to go. */
  home?: PublishIntent
  /** A first publish began that opens the project to everybody, and has not ended. */
  openedByPublish?: true
  /** The access level the site last reported for this person. */
  rung?: { role: 'read' | 'write' | null; manages: boolean; may: May; at: number }
  /** Since when saves made here wait to be pushed. */
  unpushedAt?: number
  /** The copy's branches with saves that no branch of the vault has, as last looked. The one it stands on tells by itself. */
  unsentBranches?: UnsentBranch[]
  lastPush?: LastPush
  pendingVerdict?: PendingVerdict
  lastVerdict?: PushVerdict
  cloudDeletedAt?: number
  cloudDeletedUntil?: number
  cloudDeletedLink?: string
  /** The vault was found to hold no repository for this copy any more. */
  remoteGoneAt?: number
  /**
   * The subprojects of the repository `of`, whose history gives way to a new one: until they are linked there, too, their
   * files would pass for the project's own.
   */
  linksToPutBack?: { of: string; links: { path: string; project: string; source: string; pin: string }[] }
  lastCloudName?: string
  /** The label of a further installed copy of the same cloud project. */
  copyLabel?: string
  branchList?: { names: string[]; current: string; at: number; remote?: string[] }
  fromBundle?: { project: string; memory: string }
}

/** What a project is to get when it is first published. */
export type PublishIntent = {
  team?: string | undefined
  /** Anyone with its link may open it. */
  publicLink?: boolean | undefined
  region?: Region | undefined
}

export const PROJECT_TABS = ['find', 'editor', 'repo'] as const
export type ProjectTab = (typeof PROJECT_TABS)[number]

export type UnsentBranch = {
  name: string
  /** Somebody deleted the branch on the vault: its saves are in the copies that have it. */
  deleted?: true
  /** Why the last push left it here. */
  why?: string
}

/** How the last push of a project ended, whoever made it. */
export type LastPush = {
  at: number
  state: 'queued' | 'sent' | 'failed' | 'refused' | 'waiting'
  outcome?: string
  /** How many saves it sent. */
  pushed?: number
  error?: string
  /** The sign-in identity of whoever asked the background service to push. */
  askedAs?: string
}

/** A push that the vault accepted and is still merging. */
export type PendingVerdict = { save: string; at: number }

/** What became of an accepted push. */
export type PushVerdict = {
  save: string
  verdict: 'merged' | 'superposed'
  paths?: string[]
  at: number
  /** Whether the command-line tool has shown it. */
  cliTold: boolean
}

export type ProjectsFile = {
  version: number
  projects: ProjectRecord[]
  /** Cloud addresses by repository id. */
  slugs?: Record<string, string>
  lastOpen?: { path: string }
}
