/** The application's services on a data folder, without a window and without the system's protection of secrets. */
import type { Emit } from '../../src/main/common'
import { createServices } from '../../src/main/services'

export const bareServices = (userDataDir: string, emit: Emit = () => {}) =>
  createServices({
    userDataDir,
    log: () => {},
    emit,
    secretProtector: () => ({ seal: text => Buffer.from(text), unseal: sealed => sealed.toString() }),
  })
