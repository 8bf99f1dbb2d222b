import { realpathSync, statfsSync } from 'node:fs'

/** NFS, SMB in three generations, 9P, AFS and Ceph, by the numbers that Linux gives them. */
const NETWORK_TYPES = [0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x01021997, 0x5346414f, 0x00c36400]

/** Whether a folder lies on a server. Windows tells the server's name behind the letter of a drive. */
export function isOnServer(folder: string): boolean {
  try {
    const path = realpathSync.native(folder)
    if (process.platform === 'win32') return path.startsWith('\\\\')
    return NETWORK_TYPES.includes(statfsSync(path).type)
  } catch {
    return folder.startsWith('\\\\')
  }
}
