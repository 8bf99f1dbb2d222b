import { vi } from 'vitest'
import { PATIENCE_MS } from './patience.mts'

// They have no setting of their own, and give up after one second.
const { waitFor, waitUntil } = vi
const patiently = { timeout: PATIENCE_MS, interval: 20 }
vi.waitFor = (check, options = patiently) => waitFor(check, options)
vi.waitUntil = (check, options = patiently) => waitUntil(check, options)
