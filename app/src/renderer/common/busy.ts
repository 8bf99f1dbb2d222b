/** A button can't be pressed again while what it started is under way. */
export async function whileBusy<Result>(button: HTMLButtonElement, work: () => Promise<Result>): Promise<Result> {
  const hadFocus = document.activeElement === button
  button.disabled = true
  try {
    return await work()
  } finally {
    button.disabled = false
    // A disabled button loses the keyboard, which would then start from the top of the page.
    if (hadFocus && document.activeElement === document.body) button.focus()
  }
}
