/** The folder from which Python loads the watchdog; running scripts keep their record files there. */
import { tmpdir } from 'node:os'
import { join } from 'node:path'

export const defaultGuardDir = (): string => join(tmpdir(), 'quorvane-script-guard')
