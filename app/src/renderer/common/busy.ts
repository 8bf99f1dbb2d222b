/** A button shows that what it started is under way, and can't be pressed again meanwhile. */
export async function whileBusy<Result>(button: HTMLButtonElement, work: () => Promise<Result>): Promise<Result> {
  const hadFocus = document.activeElement === button
  button.disabled = true
  button.ariaBusy = 'true'
  try {
    return await work()
  } finally {
    button.disabled = false
    button.ariaBusy = null
    // A disabled button loses the keyboard, which would then start from the top of the page.
    if (hadFocus && document.activeElement === document.body) button.focus()
  }
}

/** The same, and the button reads this text meanwhile. */
export async function whileReading<Result>(
  button: HTMLButtonElement,
  text: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const usual = button.textContent
  button.textContent = text
  try {
    return await whileBusy(button, work)
  } finally {
    button.textContent = usual
  }
}

/** Sends a form by its button or with Enter, once at a time. */
export function onSubmit(form: HTMLFormElement, work: () => Promise<unknown>): void {
  form.addEventListener('submit', event => {
    event.preventDefault()
    return whileBusy(event.submitter as HTMLButtonElement, work)
  })
}
