// The types of the two objects that pages find in their global scope. Types alone: pages import nothing of the main process.
import type { BootLook } from '../app/boot-look.ts'
import type { actionsChannels } from '../channels/actions.ts'
import type { agentsChannels } from '../channels/agents.ts'
import type { branchesChannels } from '../channels/branches.ts'
import type { browsingChannels } from '../channels/browsing.ts'
import type { captureChannels } from '../channels/capture.ts'
import type { captureLibraryChannels } from '../channels/capture-library.ts'
import type { filesChannels } from '../channels/files.ts'
import type { historyChannels } from '../channels/history.ts'
import type { mainWindowChannels, windowButtonChannels } from '../channels/main-window.ts'
import type { mediaChannels } from '../channels/media.ts'
import type { playerChannels } from '../channels/player.ts'
import type { projectsChannels } from '../channels/projects.ts'
import type { publishingChannels } from '../channels/publishing.ts'
import type { savingChannels } from '../channels/saving.ts'
import type { searchChannels } from '../channels/search.ts'
import type { lookChannels, settingsChannels } from '../channels/settings.ts'
import type { shortcutsChannels } from '../channels/shortcuts.ts'
import type { signInChannels } from '../channels/sign-in.ts'
import type { PageOf, Table } from '../channels/table.ts'
import type { teamChannels } from '../channels/team.ts'
import type { thumbnailsChannels } from '../channels/thumbnails.ts'
import type { updaterChannels } from '../channels/updater.ts'
import type { actionsHandlers } from '../handlers/actions.ts'
import type { agentsHandlers } from '../handlers/agents.ts'
import type { branchesHandlers } from '../handlers/branches.ts'
import type { browsingHandlers } from '../handlers/browsing.ts'
import type { captureHandlers } from '../handlers/capture.ts'
import type { captureLibraryHandlers } from '../handlers/capture-library.ts'
import type { filesHandlers } from '../handlers/files.ts'
import type { historyHandlers } from '../handlers/history.ts'
import type { mediaHandlers } from '../handlers/media.ts'
import type { playerHandlers } from '../handlers/player.ts'
import type { projectsHandlers } from '../handlers/projects.ts'
import type { publishingHandlers } from '../handlers/publishing.ts'
import type { savingHandlers } from '../handlers/saving.ts'
import type { searchHandlers } from '../handlers/search.ts'
import type { lookHandlers, settingsHandlers } from '../handlers/settings.ts'
import type { shortcutsHandlers } from '../handlers/shortcuts.ts'
import type { signInHandlers } from '../handlers/sign-in.ts'
import type { teamHandlers } from '../handlers/team.ts'
import type { thumbnailsHandlers } from '../handlers/thumbnails.ts'
import type { updaterHandlers } from '../handlers/updater.ts'
import type { mainWindowHandlers, windowButtonHandlers } from '../windows/main-window-handlers.ts'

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

export type ElectronAPI = Exact<typeof windowButtonChannels, typeof windowButtonHandlers> &
  Exact<typeof lookChannels, typeof lookHandlers> & {
    platform: string
    bootLook: BootLook | null
    openExternal(address: string): Promise<boolean>
  }

type Saving = Exact<typeof savingChannels, ReturnType<typeof savingHandlers>>
type Search = Exact<typeof searchChannels, ReturnType<typeof searchHandlers>>

export type VelloranAPI = Saving &
  Search &
  Exact<typeof mainWindowChannels, ReturnType<typeof mainWindowHandlers>> &
  Exact<typeof settingsChannels, ReturnType<typeof settingsHandlers>> &
  Exact<typeof shortcutsChannels, ReturnType<typeof shortcutsHandlers>> &
  Exact<typeof projectsChannels, ReturnType<typeof projectsHandlers>> &
  Exact<typeof historyChannels, typeof historyHandlers> &
  Exact<typeof branchesChannels, typeof branchesHandlers> &
  Exact<typeof publishingChannels, typeof publishingHandlers> &
  Exact<typeof signInChannels, ReturnType<typeof signInHandlers>> &
  Exact<typeof teamChannels, typeof teamHandlers> &
  Exact<typeof actionsChannels, ReturnType<typeof actionsHandlers>> &
  Exact<typeof agentsChannels, ReturnType<typeof agentsHandlers>> &
  Exact<typeof browsingChannels, ReturnType<typeof browsingHandlers>> &
  Exact<typeof captureChannels, ReturnType<typeof captureHandlers>> &
  Exact<typeof mediaChannels, typeof mediaHandlers> &
  Exact<typeof thumbnailsChannels, ReturnType<typeof thumbnailsHandlers>> &
  Exact<typeof filesChannels, ReturnType<typeof filesHandlers>> & {
    vaultSyncNow: Saving['vaultSyncAt']
    /** The path of a file that was dropped or picked; empty when there is none. */
    vaultPathForFile(file: File): string
    onVaultTreeChanged(told: (project: string) => void): () => void
    vaultTreeSubscribe(): Promise<true>
    onVaultTransfers(told: (running: number) => void): () => void
    quickSearchTimed(
      ...given: Parameters<Search['quickSearch']>
    ): Promise<{ rows: Awaited<ReturnType<Search['quickSearch']>>; engineMs: number | null }>
    watchDir(folder: string, told: (folders: string[]) => void): () => void
    vault: Exact<typeof captureLibraryChannels, ReturnType<typeof captureLibraryHandlers>>
    mpv: Exact<typeof playerChannels, ReturnType<typeof playerHandlers>>
    updater: Exact<typeof updaterChannels, ReturnType<typeof updaterHandlers>>
  }
