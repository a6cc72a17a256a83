// The types of the two objects that pages find in their global scope. Types alone: pages import nothing of the main process.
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
import type { Table } from '../channels/table.ts'
import type { teamChannels } from '../channels/team.ts'
import type { thumbnailsChannels } from '../channels/thumbnails.ts'
import type { updaterChannels } from '../channels/updater.ts'

// biome-ignore lint/suspicious/noExplicitAny: only until the family's handlers give the exact types
type Loose<T extends Table> = { [K in keyof T]: (...given: any[]) => any }

export type BootLook = { theme: string; bg: string; ink: string }

export type ElectronAPI = Loose<typeof windowButtonChannels> &
  Loose<typeof lookChannels> & {
    platform: string
    bootLook: BootLook | null
    openExternal(address: string): Promise<boolean>
  }

type Saving = Loose<typeof savingChannels>
type Search = Loose<typeof searchChannels>

export type VelloranAPI = Saving &
  Search &
  Loose<typeof mainWindowChannels> &
  Loose<typeof settingsChannels> &
  Loose<typeof shortcutsChannels> &
  Loose<typeof projectsChannels> &
  Loose<typeof historyChannels> &
  Loose<typeof branchesChannels> &
  Loose<typeof publishingChannels> &
  Loose<typeof signInChannels> &
  Loose<typeof teamChannels> &
  Loose<typeof actionsChannels> &
  Loose<typeof agentsChannels> &
  Loose<typeof browsingChannels> &
  Loose<typeof captureChannels> &
  Loose<typeof mediaChannels> &
  Loose<typeof thumbnailsChannels> &
  Loose<typeof filesChannels> & {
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
    vault: Loose<typeof captureLibraryChannels>
    mpv: Loose<typeof playerChannels>
    updater: Loose<typeof updaterChannels>
  }
