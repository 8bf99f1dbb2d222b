/** The window shows its own page only. Whatever else the page opens or leaves for is refused, and its address reported. */
import { fileURLToPath, pathToFileURL } from 'node:url'
import { samePath } from '../system/paths'
import type { Session } from './connection'

interface PausedRequest {
  requestId: string
  frameId: string
  request: { url: string }
}

interface NavigatedFrame {
  frame: { id: string; url: string }
}

export function keepPageInPlace(
  page: Session,
  frameId: string,
  file: string,
  onLeave: (address: string) => void,
): void {
  const isPage = (url: string) => {
    try {
      return url.startsWith('file:///') && samePath(fileURLToPath(url), file)
    } catch {
      // Not every such address is a path.
      return false
    }
  }

  page.on<PausedRequest>('Fetch.requestPaused', ({ requestId, frameId: frame, request: { url } }) => {
    if (frame !== frameId || isPage(url)) {
      page.tell('Fetch.continueRequest', { requestId })
      return
    }
    // This reason leaves the page as it is; any other would put an error page in its place.
    page.tell('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
    onLeave(url)
  })
  page.tell('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })

  // Empty and generated documents are loaded without a request, so the page is called back.
  let arrived = false
  page.on<NavigatedFrame>('Page.frameNavigated', ({ frame: { id, url } }) => {
    if (id !== frameId) return
    if (isPage(url)) arrived = true
    else if (arrived) page.tell('Page.navigate', { url: pathToFileURL(file).href })
  })

  page.on<{ url: string }>('Page.windowOpen', ({ url }) => onLeave(url))
}
