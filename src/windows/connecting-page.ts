/*
 * Builds a waiting page as a single data address: the name, three dots that appear in turn, and a
 * note chosen by where the real page will come from. The colours are the caller's.
 */
import { pageAddress } from '../base/data-address.ts'

/** The page that the main window shows until its real one is there. It needs no file and no network. */
export function connectingPage(address: string, { bg, ink }: { bg: string; ink: string }): string {
  // The stepped animation lets the dots jump into view at a quarter, half and three quarters of
  // 1.8 seconds, so after 0.45, 0.9 and 1.35.
  const html = `<!doctype html><meta charset="utf-8"><title>Velloran</title><style>
html{height:100%;background:${bg};color:${ink};font:15px/1.5 system-ui,sans-serif;-webkit-app-region:drag;user-select:none;cursor:default}
body{margin:0;height:100%;display:flex;flex-direction:column;align-items:center;justify-content:center;text-align:center}
b{font-size:22px}
p{margin:2px 0 0}
small{margin:14px 24px 0;font-size:12px;opacity:.6}
i{font-style:normal;animation:1.8s steps(1) infinite}
@keyframes one{0%{opacity:0}25%{opacity:1}}
@keyframes two{0%{opacity:0}50%{opacity:1}}
@keyframes three{0%{opacity:0}75%{opacity:1}}
i:nth-child(1){animation-name:one}i:nth-child(2){animation-name:two}i:nth-child(3){animation-name:three}
</style><b>Velloran</b><p>Starting<i>.</i><i>.</i><i>.</i></p><small>${noteFor(address)}</small>`
  return pageAddress(html)
}

/**
 * An address with neither beginning is taken as one on the network.
 */
function noteFor(address: string): string {
  if (address.startsWith('app://')) return 'Loading from this computer'
  if (address.startsWith('http://localhost')) return 'Building the interface on this computer'
  return 'The interface files are missing from this install, so they are being fetched. Reinstalling restores offline use.'
}
