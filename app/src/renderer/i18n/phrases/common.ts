import type { Phrases } from '.'

export const common: Phrases = [['取消', 'Cancel']]
