interface Details {
  path?: string
  /** What the user must know: the disk or another program has refused the file. */
  reason?: string
  script?: string
  exitCode?: number
  stdout?: string
  stderr?: string
}

/** Why a tool does nothing. The message is for the model, and says how to do it right. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly details: Details = {},
  ) {
    super(message)
  }
}

/** What a tool has done, or why it hasn't. */
export const orRefusal = <Answer>(
  work: Promise<Answer>,
): Promise<Answer | ({ success: false; message: string } & Details)> =>
  work.catch(error => {
    if (!(error instanceof Refusal)) throw error
    return { success: false, message: error.message, ...error.details }
  })
