/**
 * How long a test waits for what must happen. It is there to end a hang, not to measure, so a slow machine has time to
 * spare. `OLTRANE_PATIENCE_MS` shortens it for somebody who is looking for a fault.
 */
export const PATIENCE_MS = Number(process.env.OLTRANE_PATIENCE_MS) || 40_000
