import type { RequestListener } from 'node:http'

/** Answers as the listener does. A client that ends in the middle of its request is no fault of the test. */
export const unlessCutOff =
  (listener: RequestListener): RequestListener =>
  async (request, response) => {
    try {
      await listener(request, response)
    } catch (error) {
      if (!request.errored) throw error
    }
  }
