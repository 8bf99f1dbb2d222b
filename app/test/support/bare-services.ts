/** The application's services on a data folder, without a window and without the system's protection of secrets. */

import { createServices } from '../../src/main/services'
import type { Emit } from '../../src/system/common'

export const bareServices = (userDataDir: string, emit: Emit = () => {}) =>
  createServices({
    userDataDir,
    log: () => {},
    emit,
    secretProtector: () => ({ seal: text => Buffer.from(text), unseal: sealed => sealed.toString() }),
  })
