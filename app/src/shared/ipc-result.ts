/** What every request of the page is answered with. */
export type IpcResult<T = unknown> = { ok: true; value: T } | { ok: false; error: { message: string; code: string } }
