/**
 * What the bench has paid for. No task holds it, so the main process remembers it until its file is here: a reload or a
 * restart costs no result.
 */
import type { AwaitedResult, VideoSubmitInput } from '../../shared/connections/media'
import { API, html, toast, verbatim } from '../common'
import { type Ending, fetchResult, generate, type Watcher } from './generation'

export async function generateForBench(wish: VideoSubmitInput, watcher: Watcher): Promise<Ending> {
  let awaited: AwaitedResult | undefined
  const onSubmitted = (submitted: AwaitedResult) => {
    awaited = submitted
    watcher.onSubmitted(submitted)
  }
  const ending = await generate({ ...wish, keepFor: watcher.folder }, { ...watcher, onSubmitted })
  if (awaited) forgetAfter(ending, awaited)
  return ending
}

/** At the page's start. */
export async function fetchKeptResults(): Promise<void> {
  const answer = await API.videoModelKeptResults()
  if (!answer.ok) return
  for (const { awaited, folder } of answer.value) {
    void fetchResult(awaited, { folder, onSubmitted() {}, onStatus() {} }).then(ending => {
      forgetAfter(ending, awaited)
      if (ending.kind === 'made') toast(html`之前试生成的结果已取回：${verbatim(ending.path)}`, 'success', 9000)
    })
  }
}

/** What may still be had is asked after at the next start. */
function forgetAfter(ending: Ending, awaited: AwaitedResult): void {
  const isOpen = ending.kind === 'error' || (ending.kind === 'not-fetched' && !ending.isGone)
  if (!isOpen) void API.videoModelForgetResult(awaited)
}
