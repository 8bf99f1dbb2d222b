/** What tests ask about processes that the platform has started. */
import { readFileSync } from 'node:fs'
import { expect, vi } from 'vitest'

/** One that has ended may still be listed, until somebody asks how. */
export function isRunning(pid: number): boolean {
  try {
    return !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'))
  } catch {
    return false
  }
}

/** The number that a program writes into a file as soon as it runs. */
export async function pidIn(file: string): Promise<number> {
  const pid = await vi.waitFor(() => {
    const text = readFileSync(file, 'utf8')
    expect(text).toMatch(/^\d+$/)
    return text
  })
  return Number(pid)
}
