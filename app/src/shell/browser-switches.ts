/** With what the browser is started, so that it shows one plain window and leaves everything else be. */
import { pathToFileURL } from 'node:url'
import { builtFile } from '../system/folders'

export interface BrowserOptions {
  profileDir: string
  title: string
  width: number
  height: number
  /** Where the system places it, when not given. */
  position?: { left: number; top: number }
  language: 'zh' | 'en'
  arguments: readonly string[]
}

/**
 * The histograms leave 4 MB in the data folder at every start. The last ones would each keep a process ready, for an
 * address bar and for pages that never come.
 */
export const UNUSED_FEATURES =
  'Translate,MediaRouter,OptimizationHints,PersistentHistograms,WebUIOmniboxPopup,WebUIOmniboxAimPopup,PreloadTopChromeWebUI,SpareRendererForSitePerProcess'

const SWITCHES = [
  '--remote-debugging-pipe',
  // Run as administrator or in a compatibility mode, Edge would start itself anew, without the pipe.
  '--do-not-de-elevate',
  '--edge-skip-compat-layer-relaunch',
  // A guest leaves nothing behind: what users type, keys among it, never reaches the disk.
  '--guest',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-gpu',
  '--disable-gpu-compositing',
  '--disable-extensions',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-breakpad',
  // By itself it would still tell its maker about every start. What we show lies on this machine, so no name leads
  // anywhere, and no proxy is looked for. Whatever comes from outside is fetched by the main process.
  '--host-resolver-rules=MAP * ~NOTFOUND',
  '--no-proxy-server',
  `--disable-features=${UNUSED_FEATURES}`,
  '--password-store=basic',
  // Otherwise the page's own scripts count as foreign: it hears "Script error." of their errors, and nothing of their
  // rejected promises. Its content policy keeps it from reading files, and no other document gets into the window.
  '--allow-file-access-from-files',
  // The page works on while its window is covered or minimised.
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
]

const PASSED_ON = /^--(headless|remote-debugging-port=\d+)$/

export function switchesFor(options: BrowserOptions): string[] {
  const { profileDir, title, width, height, position, language, arguments: given } = options
  // A file like the page to come, which can then go on in the same process.
  const page = pathToFileURL(builtFile('shell/empty.html'))
  page.hash = title
  return [
    ...SWITCHES,
    // Root may only browse without the sandbox, and the warning about that is hidden.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ...given.filter(argument => PASSED_ON.test(argument)),
    `--user-data-dir=${profileDir}`,
    `--lang=${language === 'en' ? 'en-US' : 'zh-CN'}`,
    `--window-size=${width},${height}`,
    ...(position ? [`--window-position=${position.left},${position.top}`] : []),
    `--app=${page}`,
  ]
}
