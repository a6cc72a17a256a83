/*
 * Starts and draws the page in the app's window; elsewhere one line stands instead.
 */
import { render } from 'preact'
import { inWindow } from './bridge.ts'
import { Page } from './page.tsx'
import { start } from './start.ts'

if (inWindow) {
  void start()
  render(<Page />, document.body)
} else {
  render(<p class="alone">This page belongs in Velloran's window.</p>, document.body)
}
