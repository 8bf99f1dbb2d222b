import { toast } from './toast'

/** Copies, and says whether it could. */
export const copyText = (text: string, done: string): Promise<void> =>
  navigator.clipboard.writeText(text).then(
    () => toast(done, 'success'),
    () => toast('复制失败', 'error'),
  )
