/** A button can't be pressed again while what it started is under way. */
export async function whileBusy<Result>(button: HTMLButtonElement, work: () => Promise<Result>): Promise<Result> {
  button.disabled = true
  try {
    return await work()
  } finally {
    button.disabled = false
  }
}
