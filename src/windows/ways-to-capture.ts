/*
 * Binds the three capture functions to one desktop, so that callers need to pass only what belongs
 * to a single capture.
 */
import { appSettings } from '../app/settings.ts'
import type { Desktop } from '../desktop/desktop.ts'
import type { WaysToCapture } from '../handlers/capture.ts'
import { captureFullScreen } from '../hdr-capture/capture-full-screen.ts'
import { pickColorLive } from './color-picker.ts'
import { captureScreenRegion } from './part-of-screen.ts'

/** What pages and the keys that work everywhere can take from the screen. */
export function waysToCapture(desktop: Desktop): WaysToCapture {
  const { screen, openWindow } = desktop
  // `preset` is a function, so the settings are read whenever a capture asks for it, and a changed
  // preset counts without building this object again.
  const needs = { screen, openWindow, preset: () => appSettings().captureQualityPreset }
  return {
    fullScreen: onBlurReady => captureFullScreen(needs, onBlurReady),
    region: onBlurReady => captureScreenRegion(needs, onBlurReady),
    colour: () => pickColorLive(desktop),
  }
}
