// The types of the two objects that pages find in their global scope. Types alone: pages import nothing of the main process.
import type { BootLook } from '../app/boot-look.ts'
import type { frameChannels, groupedChannels, pageChannels } from '../channels/page-channels.ts'
import type { PageOf, Table } from '../channels/table.ts'
import type { frameHandlers, groupedHandlers, pageHandlers } from '../main/page-handlers.ts'
import type { IDLE_DEFAULT_MS } from '../vault/copy/saves/quiet-time.ts'

/** Pages may leave out arguments, and fields of a record. */
type Exact<T extends Table, Handlers> = { [K in keyof T]: FromPage<PageOf<T, Handlers>[K]> }
type FromPage<Member> = Member extends (...given: infer Given) => infer Answer
  ? (...given: { [At in keyof Given]?: Open<Given[At]> }) => Answer
  : Member
type Open<Given> = Given extends readonly unknown[] | ((...given: never) => unknown)
  ? Given
  : Given extends object
    ? { [Field in keyof Given]?: Given[Field] | undefined }
    : Given

export type ElectronAPI = Exact<typeof frameChannels, typeof frameHandlers> & {
  platform: string
  bootLook: BootLook | null
  openExternal(address: string): Promise<boolean>
}

type Members = Exact<typeof pageChannels, ReturnType<typeof pageHandlers>>
type Grouped = ReturnType<typeof groupedHandlers>

export type VelloranAPI = Members & {
  [Group in keyof Grouped]: Exact<(typeof groupedChannels)[Group], Grouped[Group]>
} & {
  vaultSyncNow: Members['vaultSyncAt']
  /** The path of a file that was dropped or picked; empty when there is none. */
  vaultPathForFile(file: File): string
  onVaultTreeChanged(told: (project: string, changedIn: 'folder' | 'cloud') => void): () => void
  vaultTreeSubscribe(): Promise<true>
  onVaultTransfers(told: (running: number) => void): () => void
  quickSearchTimed(
    ...given: Parameters<Members['quickSearch']>
  ): Promise<{ rows: Awaited<ReturnType<Members['quickSearch']>>; engineMs: number | null }>
  watchDir(folder: string, told: (folders: string[]) => void): () => void
}

/** The quiet time of a project that has none of its own. */
export type UsualQuietTime = typeof IDLE_DEFAULT_MS
