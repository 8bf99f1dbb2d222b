/** Counts how often in a row a path had to be corrected, so that a model that keeps misspelling it is told firmly. */
import type { ToolContext } from './context'

type Streaks = Pick<ToolContext, 'pathFixStreak'>

/** Counts one correction; from the second on there is a note for the model. */
export function pathFixStreakNote({ pathFixStreak }: Streaks, key: string): string {
  const count = (pathFixStreak.get(key) ?? 0) + 1
  pathFixStreak.set(key, count)
  if (count < 2) return ''
  return (
    `\n【重要·请照做】你已连续 ${count} 次把输出目录写成"带空格"的版本。` +
    '上面的路径是磁盘上的真实路径，请把整条路径字符串原样复制使用（不要增删空格、不要断行、不要改大小写），' +
    '脚本正文里出现的路径也用同一条；不要再为"空格"这个问题重写脚本或反复试探——本文这一个纠正是最终结论。'
  )
}

/** A path was right as the model wrote it. */
export function resetPathFixStreak({ pathFixStreak }: Streaks, key: string): void {
  pathFixStreak.delete(key)
}
