/** The work of one job: read the sources, ask the model about each piece, store what it finds and queue it for review. */
import { basename } from 'node:path'
import type { ModelConfig } from '../../../../shared/connections/chat-models'
import type { ExtractionJob, ReviewItem } from '../../../../shared/knowledge/triples'
import { errorText } from '../../../../system/util'
import type { BackendClient } from '../../../connections/backend/dsh-client'
import { askOnce } from '../../../connections/llm-once'
import { AskError } from '../../../connections/question'
import type { TavrinService } from '..'
import { doubtsRequest, settleDoubts } from './denials'
import { buildMessages, normalizeTriples, parseTriples, type Reply, type Row } from './dialogue'
import { relationKeys } from './dictionary'
import { evidenceIn } from './evidence'
import { keyOf, Progress, progressFile } from './progress'
import type { ReviewQueues } from './review-queue'
import { chunk, MAX_CHUNKS, readFile } from './sources'

/**
 * Counts calls for one piece within ask, failed ones included. The second look in lookAgain comes
 * on top, so one piece can cost up to four calls.
 */
const MOST_CALLS = 3
/**
 * Appended to the same user message from the second call on, since each call stands alone and the
 * model sees nothing of its earlier answer.
 */
const ASK_AGAIN = '\n\n（上一次没有输出内容。请只输出 JSON 数组本身：不要解释、不要思考过程、不要代码块标记。）'

interface Run {
  job: ExtractionJob
  files: string[]
  text: string
  dictKeys: string[]
  /**
   * Only passed on to the prompt: nothing here cuts off an answer that holds more.
   */
  maxTriples: number
  /** Aborted by a stop, and by nothing else. */
  signal: AbortSignal
  tavrin: Pick<TavrinService, 'addTriples' | 'rootDir'>
  reviews: ReviewQueues
  /**
   * Called again before each question instead of once per job, so a long job does not hold on to
   * the configuration it started with.
   */
  getModel(): ModelConfig | null
  /** Stops the job when its base is gone: whatever is asked for then is paid for in vain. */
  checkBase(): void
  dsh?: BackendClient
}

interface Chunk {
  /** Of its source, within which it is counted too. */
  name: string
  text: string
  /**
   * Starts at 1 within the source, unlike the number in log lines, which runs through all sources.
   * The first piece of a second source may be number 6 in the log and 1 here.
   */
  index: number
  total: number
}

export async function runJob(run: Run): Promise<void> {
  const { job, reviews } = run
  const chunks = await readChunks(run)
  job.totalChunks = chunks.length
  // A job without text still ends as done; files that could not be read have left their reasons in
  // job.errors by then.
  if (chunks.length === 0) return finish(job, '无可抽取文本', '没有可抽取的文本（文件为空或没抽到文字）')
  job.log.push(`共 ${job.files.length} 个来源、${chunks.length} 段，开始调用模型 ${job.modelLabel}`)
  const progress = progressOf(run, chunks)
  job.doneChunks = progress.count
  if (progress.count > 0) job.log.push(`接着上次继续：已完成的 ${progress.count} 段不再重复抽取`)
  // Pieces that are not recorded as done. They keep the progress alive at the end, so that the
  // next start asks for these alone.
  const failed: string[] = []
  for (const [index, piece] of chunks.entries()) {
    if (progress.has(index)) continue
    // Comes before the stop is looked at, so that a stop it causes ends the loop before another
    // piece is paid for.
    run.checkBase()
    if (job.stopRequested) break
    const isDone = await extractChunk(run, piece, index + 1)
    if (isDone) await progress.add(index)
    else failed.push(`第 ${index + 1} 段（${piece.name}）`)
  }
  const { created, duplicated } = job
  // Leaves without finish, so status, phase and end time are not set here, and the progress stays
  // for the next start. The failed list is not reported either, as it may hold the piece that the
  // stop interrupted.
  if (job.stopRequested) {
    job.log.push(`已停止：已入库新增 ${created} 条、重复 ${duplicated} 条（未抽取的段可重新点开始继续）`)
    return
  }
  // Forgetting it despite failures would make the next start pay again for the pieces that
  // succeeded.
  if (failed.length === 0) await progress.forget()
  await reviews.append(job.kbId, job.kbName, [])
  const { pending } = reviews.list(job.kbId).counts
  finish(job, '完成', `结束：新增 ${created} 条，重复 ${duplicated} 条，待复核 ${pending} 条`)
  if (failed.length > 0) job.log.push(`有 ${failed.length} 段未能抽取，重新点开始即可补上：${failed.join('、')}`)
}

function progressOf({ job, tavrin, dictKeys, getModel }: Run, chunks: Chunk[]): Progress {
  // Sorted, so that the same relations in another order give the same key.
  const relations = relationKeys(dictKeys).toSorted()
  // Progress holds bare positions, which mean something only for the very same pieces. That is why
  // the key is made from the pieces, as well as from the model and the relations.
  const key = keyOf(job.modelConfigId, getModel()?.model, relations, chunks)
  return new Progress(progressFile(tavrin.rootDir(), job.kbId), key)
}

function finish(job: ExtractionJob, phase: string, line: string): void {
  Object.assign(job, { status: 'done', phase, endedAt: Date.now() })
  job.log.push(line)
}

/**
 * A file that cannot be read is logged and left out, and the others go on. A text under 10
 * characters gives no pieces but is still listed in job.files. The total is counted after the
 * limit: of 43 pieces 40 are kept, and each of them says 40.
 */
async function readChunks({ job, files, text }: Run): Promise<Chunk[]> {
  const sources: { name: string; text: string; warn: string }[] = []
  for (const file of files) {
    try {
      const source = await readFile(file)
      const { name, chars, warn } = source
      sources.push(source)
      job.log.push(`读取 ${name}：${chars} 字${warn && `（${warn}）`}`)
      if (warn) job.errors.push(`${name}：${warn}`)
    } catch (error) {
      job.log.push(`读取 ${basename(file)} 失败：${errorText(error)}`)
      job.errors.push(`${basename(file)}：${errorText(error)}`)
    }
  }
  if (text) sources.push({ name: '粘贴文本', text, warn: '' })
  job.files = sources.map(({ name, text, warn }) => ({ name, chars: text.length, warn }))
  return sources.flatMap(({ name, text }) => {
    const all = text.length < 10 ? [] : chunk(text, name)
    const kept = all.slice(0, MAX_CHUNKS)
    if (kept.length < all.length) {
      const notice = `${name} 内容较长（约 ${Math.round(text.length / 1000)}k 字，可切 ${all.length} 段），本次按上限只抽前 ${kept.length} 段；剩余部分建议拆成小文件再抽一次`
      job.log.push(notice)
      job.errors.push(notice)
    }
    return kept.map((text, index) => ({ name, text, index: index + 1, total: kept.length }))
  })
}

/** Answers whether nothing of it is left to do. */
async function extractChunk(run: Run, piece: Chunk, number: number): Promise<boolean> {
  const { job } = run
  const place = `${number}/${job.totalChunks}`
  job.phase = `抽取 ${place}（${piece.name}）`
  const { reply, failure } = await ask(run, piece, number)
  const found = reply && normalizeTriples(reply.items, run.dictKeys, evidenceIn(piece.text, piece.name))
  if (found) await lookAgain(run, found.rows)
  // Whatever was found is thrown away on a stop, before anything is stored or counted. Since the
  // piece is not recorded either, the next start asks for it again.
  if (job.stopRequested) return false
  // Counts failed pieces too, so that the job reaches its total. Only the progress knows which
  // ones succeeded.
  job.doneChunks++
  if (!found) {
    job.errors.push(`第 ${number} 段（${piece.name}）抽取失败：${failure}（已自动重试，可稍后重新抽取或更换模型）`)
    job.log.push(`第 ${place} 段已跳过（多次重试仍无内容）`)
    return false
  }
  const { items, isWhole } = reply
  const { rows, dropped } = found
  job.rejected += dropped.length
  // At most three reasons from a piece and ten in all, the earliest staying: four pieces with five
  // refusals each give 3 + 3 + 3 + 1.
  job.droppedSample = [...job.droppedSample, ...dropped.slice(0, 3).map(({ reason }) => reason)].slice(0, 10)
  job.log.push(`第 ${place} 段：模型给出 ${items.length} 条，通过 ${rows.length} 条，丢弃 ${dropped.length} 条`)
  try {
    if (rows.length > 0) await insert(run, piece, rows)
  } catch (error) {
    job.errors.push(`第 ${number} 段入库失败：${errorText(error)}`)
    return false
  }
  if (!isWhole) {
    job.errors.push(
      `第 ${number} 段（${piece.name}）的回答没有写完或读不全，只取到前 ${items.length} 条，可稍后重新抽取补上`,
    )
  }
  // What an incomplete answer did contain is stored by now, yet the piece stays undone, so that
  // the next start asks for all of it again.
  return isWhole
}

/**
 * Tries until an answer can be read, the job is stopped, the error is final or the calls run out.
 * An unreadable answer is thrown inside the try and so uses up a call like a failed request. A
 * reply may come together with a failure; the caller then uses the reply and ignores the failure.
 */
async function ask(run: Run, piece: Chunk, number: number): Promise<{ reply?: Reply; failure?: string }> {
  const { job, dsh, signal, dictKeys, maxTriples } = run
  const { name, text, index, total } = piece
  const { system, user } = buildMessages({ chunk: text, fileName: name, index, total, dictKeys, maxTriples })
  /** Of answers that never ended, the one with most in it. */
  let cut: Reply | undefined
  for (let call = 1; ; call++) {
    job.llmCalls++
    // A model that thinks first may have used up its room before it came to the answer.
    const attempt = call === 1 ? { user, maxTokens: 8192 } : { user: user + ASK_AGAIN, maxTokens: 12_288 }
    try {
      // Heard as it comes, so that something is left of an answer that never ends.
      const question = { modelConfig: run.getModel(), system, ...attempt, dsh, signal, onDelta: () => {} }
      const reply = parseTriples((await askOnce({ ...question, timeoutMs: 180_000, temperature: 0 })).text)
      if (!reply) throw new Error('模型的回答里读不出三元组')
      return { reply }
    } catch (error) {
      const failure = errorText(error)
      const isFinal = error instanceof AskError && error.final
      const begun = error instanceof AskError ? parseTriples(error.soFar) : undefined
      // Strictly more, so an empty beginning never counts: after 12 items and then 7, the 12 stay.
      // Marked as not whole even if the part parsed well, because the answer was broken off.
      if (begun && begun.items.length > (cut?.items.length ?? 0)) cut = { ...begun, isWhole: false }
      // The only way out of the loop on failure, since the loop itself has no limit.
      if (job.stopRequested || isFinal || call === MOST_CALLS) return { reply: cut, failure }
      job.log.push(`第 ${number} 段第 ${call} 次调用没拿到内容：${failure}，正在自动重试`)
    }
  }
}

/** At what the text seems to deny, though the model has quoted no denial. Without an answer the text's words stay. */
async function lookAgain(run: Run, rows: readonly Row[]): Promise<void> {
  // The filter copies the list but not the rows. What settleDoubts changes in them is therefore
  // what insert stores later; its result is not used here.
  const doubtful = rows.filter(({ unless, sentence }) => unless && sentence)
  if (doubtful.length === 0 || run.job.stopRequested) return
  const { job, dsh, signal } = run
  job.llmCalls++
  const system = '你只核对原文，只输出一个 JSON 对象，不要解释。'
  const question = { modelConfig: run.getModel(), system, user: doubtsRequest(doubtful), dsh, signal }
  // The handler returns nothing, so a failed call leaves answer undefined and the piece goes on
  // with its rows as they were.
  const answer = await askOnce({ ...question, timeoutMs: 180_000, temperature: 0 }).catch(error => {
    job.log.push(`有 ${doubtful.length} 条没能再核对一次：${errorText(error)}`)
  })
  if (answer) settleDoubts(doubtful, answer.text)
}

async function insert({ job, tavrin, reviews }: Run, { name, index, total }: Chunk, rows: Row[]): Promise<void> {
  const source = `AI抽取:${name}`
  // The fields that only the extraction needs are taken off before the rows go to the base. The
  // order stays that of rows, on which the matching below relies.
  const inputs = rows.map(({ sentence: _, unless: __, isTurned: ___, ...row }) => ({ ...row, source, weight: 1 }))
  const batch = await tavrin.addTriples(job.kbId, inputs)
  job.created += batch.created
  job.duplicated += batch.dup
  job.added += batch.rows.length
  // Compared by identity, so this works only while the base hands back the very objects it was
  // given.
  const refused = new Set<object>(batch.failed.map(({ input }) => input))
  // Lines the rows up with batch.rows, which has no places for refused ones. With the second of
  // three refused, batch.rows[1] belongs to the third row and gets its sentence.
  const stored = rows.filter((_, place) => !refused.has(inputs[place]!))
  const items = batch.rows.flatMap(({ created, id: tripleId, s, p, o, lit }, place): ReviewItem[] => {
    // Dropped here and not by a filter beforehand, which would shift the places by which the
    // sentences are found. Only new triples are queued for review.
    if (!created) return []
    const id = `rv_${tripleId}_${Math.random().toString(36).slice(2, 6)}`
    const origin = { source, file: name, chunk: `${index}/${total}`, snippet: stored[place]?.sentence ?? '' }
    return [{ id, tripleId, s, p, o, lit, ...origin, createdAt: Date.now(), status: 'pending' }]
  })
  await reviews.append(job.kbId, job.kbName, items)
}
