/** Markdown names its pictures by paths from where it lies. They must lead there from another folder, too. */
import { existsSync } from 'node:fs'
import { dirname, isAbsolute, join, relative, sep } from 'node:path'
import { percentDecoded } from '../../../system/util'

const LINK = /(\]\(\s*<?|<img\b[^<>]*\bsrc=["'])([^\s)<>"']+)/gi

export function withLinksFrom(text: string, file: string | undefined, target: string): string {
  const [from, to] = [dirname(file ?? target), dirname(target)]
  if (from === to) return text
  return text.replace(LINK, (link, opening: string, path: string) => {
    const there = join(from, percentDecoded(path))
    if (/^(?:[a-z][\w+.-]*:|#)/i.test(path) || isAbsolute(path) || !existsSync(there)) return link
    return opening + relative(to, there).split(sep).join('/').replace(/ /g, '%20')
  })
}
