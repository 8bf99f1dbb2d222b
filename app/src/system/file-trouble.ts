/** What the system says about a file or a program, as a person can use it: which one, who may hold it, what to do. */

const HOLDERS = '正被其他程序占用（如 Word、WPS、Excel 或杀毒软件）'
const ADVICE = '请先在那里关闭它，再试一次'

type Sentence = (name: string) => string

const NO_ACCESS: Sentence = name => `「${name}」${HOLDERS}，或者没有访问权限。${ADVICE}`

/** A file that OneDrive has only in the cloud, and a server that is gone, give errors that the system has no name for. */
const OUT_OF_REACH: Sentence = name =>
  `现在读不到「${name}」：它可能只存放在云端（如 OneDrive）或网络服务器上，而现在连接不上。请检查网络和登录状态，再试一次`

const FULL = '磁盘空间不足'

const SENTENCES: Record<string, Sentence> = {
  EBUSY: name => `「${name}」${HOLDERS}。${ADVICE}`,
  EPERM: NO_ACCESS,
  EACCES: NO_ACCESS,
  ENOENT: name => `找不到「${name}」：它可能已被移动、改名或删除，或者所在的磁盘没有连接`,
  UNKNOWN: OUT_OF_REACH,
  EIO: OUT_OF_REACH,
  ETIMEDOUT: OUT_OF_REACH,
  ENOTCONN: OUT_OF_REACH,
  EHOSTDOWN: OUT_OF_REACH,
  EHOSTUNREACH: OUT_OF_REACH,
  ESTALE: OUT_OF_REACH,
  ENOSPC: () => FULL,
  EDQUOT: () => FULL,
}

/** Nothing for other troubles, and for those that name nothing, unless the disk is full. `file` is the one that the user knows. */
export function fileTrouble({ code = '', path, syscall = '' }: NodeJS.ErrnoException, file = path): string | undefined {
  if (!file) return ['ENOSPC', 'EDQUOT'].includes(code) ? FULL : undefined
  if (code === 'ENOENT' && syscall.startsWith('spawn')) {
    return `找不到程序「${file}」，请确认它已经安装，并且路径没有写错`
  }
  return SENTENCES[code]?.(file)
}
