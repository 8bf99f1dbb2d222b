const [OPENING, CLOSING] = ['<think>', '</think>']

interface Said {
  text: string
  reasoning: string
}

/** Takes out of an answer's text the thoughts that many local servers leave at its beginning. */
export class SpokenThoughts {
  /** What may still turn out to be a mark, or the blanks around one. */
  private _held = ''
  private _place: 'beginning' | 'thought' | 'gap' | 'answer' = 'beginning'

  take(piece: string): Said {
    this._held += piece
    if (this._place === 'beginning') {
      const begun = this._held.trimStart()
      if (OPENING.startsWith(begun)) return { text: '', reasoning: '' }
      const isThought = begun.startsWith(OPENING)
      this._place = isThought ? 'thought' : 'answer'
      if (isThought) this._held = begun.slice(OPENING.length)
    }
    const reasoning = this._place === 'thought' ? this._thought() : ''
    if (this._place === 'gap') {
      this._held = this._held.trimStart()
      if (this._held) this._place = 'answer'
    }
    return { text: this._place === 'answer' ? this._release() : '', reasoning }
  }

  /** What was held back when the answer ended. */
  end(): Said {
    const isThought = this._place === 'thought'
    const rest = this._release()
    return isThought ? { text: '', reasoning: rest } : { text: rest, reasoning: '' }
  }

  private _thought(): string {
    const end = this._held.indexOf(CLOSING)
    if (end >= 0) {
      this._place = 'gap'
      return this._release(end, CLOSING.length)
    }
    const mark = this._held.lastIndexOf('<')
    return this._release(mark >= 0 && CLOSING.startsWith(this._held.slice(mark)) ? mark : undefined)
  }

  private _release(until = this._held.length, dropped = 0): string {
    const released = this._held.slice(0, until)
    this._held = this._held.slice(until + dropped)
    return released
  }
}
