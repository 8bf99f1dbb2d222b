/** The desktop shell: everything that the main process needs of the desktop, whichever system it runs on. */
export { claimInstance } from './instance'
export { openExternal, openPath } from './open-outside'
export { createSecretProtector } from './secret-protector'
export { openEmptyWindow, openWindow } from './window'
