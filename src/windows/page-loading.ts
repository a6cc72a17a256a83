import { pageAddress } from '../base/data-address.ts'
import { paced } from '../base/pace.ts'
import type { LoadError, LoadFailure, Page, PageRules } from '../desktop/desktop.ts'

const FIRST_RETRY_MS = 500
const LAST_RETRY_MS = 5000
const LOOK_MS = 5000
/** A load that is on its way at so many looks in a row is begun anew. */
const LOOKS = 6
/** What a load ends with that another one, or `stop`, has replaced. */
const REPLACED = -3

export type PageLoading = {
  rules: Required<Pick<PageRules, 'started' | 'ready' | 'loaded' | 'failed'>>
  /** Shows the page that is there at once, unless the real one is up. */
  showConnecting(): void
  /** The page's process is gone, and whatever it showed with it. */
  lost(): void
  isUp(): boolean
  end(): void
}
type Needs = {
  page(): Page
  /** Where the real page is, and the one shown until it answers. */
  address: string
  connecting: string
  /** A page has finished loading, the real one or not. */
  painted(isReal: boolean): void
}

/** Gets a page into the window and asks for it again until it is there. */
export function pageLoading({ page, address, connecting, painted }: Needs): PageLoading {
  let up = false
  let domReady = false
  let connectingShown = false
  let asked = false
  let retry: NodeJS.Timeout | undefined
  let retryMs = FIRST_RETRY_MS
  let looks = 0

  const load = () => {
    looks = 0
    page()
      .load(address)
      .catch((error: LoadError) => error.number !== REPLACED && loadLater())
  }
  const loadLater = () => {
    if (up || retry) return
    retry = setTimeout(() => {
      retry = undefined
      load()
    }, paced(retryMs))
    retryMs = Math.min(retryMs * 2, LAST_RETRY_MS)
  }
  const showConnecting = () => {
    if (connectingShown || up) return
    connectingShown = true
    page()
      .load(connecting)
      .catch(() => {})
  }

  const connectingLoaded = () => {
    up = false
    domReady = false
    connectingShown = true
    painted(false)
    if (asked) return loadLater()
    asked = true
    load()
  }
  const realLoaded = () => {
    up = true
    connectingShown = false
    retryMs = FIRST_RETRY_MS
    clearTimeout(retry)
    retry = undefined
    painted(true)
  }
  /** No request is made for such an address, so that nobody could keep the page's script from it. */
  const emptied = () => {
    up = false
    loadLater()
  }
  const failed = ({ number, text, main }: LoadFailure) => {
    if (!main || number === REPLACED) return
    console.log(`[desktop] Main-frame load failed (${number} ${text}), showing connecting page, retrying`)
    up = false
    // The browser puts a page of its own in the place of ours.
    connectingShown = false
    showConnecting()
    loadLater()
  }

  const look = () => {
    if (up || domReady || retry) {
      looks = 0
      return
    }
    if (page().loading) {
      if (++looks < LOOKS) return
      console.log('[desktop] Load attempt wedged (in flight >30s with the retry loop idle), aborting it and re-kicking')
      page().stop()
    }
    load()
  }
  const looking = setInterval(look, paced(LOOK_MS))

  return {
    rules: {
      started: () => {
        domReady = false
      },
      ready: () => {
        domReady = page().address !== connecting
      },
      loaded(at, status = 200) {
        if (at === connecting) connectingLoaded()
        else if (at === 'about:blank') emptied()
        else if (status >= 400) failed({ number: status, text: 'HTTP error', main: true })
        else realLoaded()
      },
      failed,
    },
    showConnecting,
    lost: () => {
      up = false
      domReady = false
      looks = 0
    },
    isUp: () => up,
    end: () => {
      clearInterval(looking)
      clearTimeout(retry)
    },
  }
}

/** The page that the main window shows until its real one is there. It needs no file and no network. */
export function connectingPage(address: string, { bg, ink }: { bg: string; ink: string }): string {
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

function noteFor(address: string): string {
  if (address.startsWith('app://')) return 'Loading from this computer'
  if (address.startsWith('http://localhost')) return 'Building the interface on this computer'
  return 'The interface files are missing from this install, so they are being fetched. Reinstalling restores offline use.'
}
