import { vi } from 'vitest'
import { PATIENCE_MS } from './patience.mts'

// It has no setting of its own, and gives up after one second.
const { waitFor } = vi
vi.waitFor = (check, options = { timeout: PATIENCE_MS, interval: 20 }) => waitFor(check, options)
