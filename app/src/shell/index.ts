/**
 * The desktop shell: everything that the main process needs of the desktop, whichever system it runs on.
 *
 * `contract.ts` says what that is. `browser.ts` starts the browser and speaks to it over `connection.ts`; `window.ts`
 * makes the application's window of it, whose page asks through `document-channel.ts`. Menu, boxes and file dialogs are
 * ordered by `overlay.ts` and drawn by `in-page/`.
 */
export { claimInstance } from './instance'
export { showMessageAlone } from './message-alone'
export { openExternal, openPath } from './open-outside'
export { createSecretProtector } from './secret-protector'
export { openEmptyWindow, openWindow } from './window'
