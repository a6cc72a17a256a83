/*
 * Puts together what the later steps of a run share. `newRun` takes the opened install and
 * desktop, makes the ways to capture first, since the keys need them, and then chooses the page
 * and sets up keys and updates. The small functions below it fit the desktop and the main window
 * to what the capture, shortcut and update modules ask for, mostly as functions, so that the
 * present state is read at each call.
 */
import { advancedShortcutsDir } from '../app/command-shortcuts.ts'
import { type LauncherShortcuts, launcherShortcuts } from '../app/global-shortcuts.ts'
import { type SelfUpdate, selfUpdate } from '../app/self-update.ts'
import { appSettings } from '../app/settings.ts'
import type { Desktop } from '../desktop/desktop.ts'
import type { WaysToCapture } from '../handlers/capture.ts'
import { captureFullScreen } from '../hdr-capture/capture-screen.ts'
import { pickColorLive } from '../windows/colour-picker.ts'
import { tabWanted } from '../windows/deep-links.ts'
import { isQuitting, mainWindow, pageIsLoading, startQuitting, summonWindow } from '../windows/main-window.ts'
import { captureScreenRegion } from '../windows/part-of-screen.ts'
import type { Opened } from './open-once.ts'
import { choosePage, isDevelopmentRun, type PageSource } from './page-source.ts'
import type { Install } from './where-installed.ts'

/** What the steps of one run of the application share. */
export type Run = {
  install: Install
  desktop: Desktop
  page: PageSource
  /** What pages and the keys that work everywhere can take from the screen. */
  capture: WaysToCapture
  /** That work everywhere. */
  keys: LauncherShortcuts
  /** Of the application itself. */
  updates: SelfUpdate
  /** Somebody works on the page: it comes from its own tools, and nothing updates itself. */
  isDev: boolean
}

export function newRun({ install, desktop }: Opened): Run {
  // Made once: the pages' handlers and the keys get the same functions.
  const capture = waysToCapture(desktop)
  return {
    install,
    desktop,
    page: choosePage(install),
    capture,
    keys: ownKeys(desktop, capture),
    updates: ownUpdates(desktop),
    isDev: isDevelopmentRun(install),
  }
}

function waysToCapture(desktop: Desktop): WaysToCapture {
  const { screen, openWindow } = desktop
  // The preset is a function, so that a changed setting counts from the next capture on, without a
  // new run.
  const needs = { screen, openWindow, preset: () => appSettings().captureQualityPreset }
  return {
    fullScreen: onBlurReady => captureFullScreen(needs, onBlurReady),
    region: onBlurReady => captureScreenRegion(needs, onBlurReady),
    colour: () => pickColorLive(desktop),
  }
}

function ownKeys({ shortcuts, facts }: Desktop, { fullScreen, region }: WaysToCapture): LauncherShortcuts {
  return launcherShortcuts({
    keys: shortcuts,
    folder: advancedShortcutsDir(facts),
    // Tells whether there was a window to bring forward; with none it does nothing and returns
    // false.
    toFront() {
      const window = mainWindow()
      if (window) summonWindow(window)
      return window !== undefined
    },
    // Only announces the wish; whoever listens to `tabWanted` has to act on it.
    openCaptures: () => tabWanted.tell('capture'),
    captureFullScreen: fullScreen,
    captureScreenRegion: region,
  })
}

function ownUpdates(desktop: Desktop): SelfUpdate {
  return selfUpdate({
    desktop,
    pageIsLoading,
    // Without a main window this compares undefined with false, so a missing window doesn't count
    // as hidden.
    isHidden: () => mainWindow()?.is.shown === false,
    isQuitting,
    startQuitting,
  })
}
