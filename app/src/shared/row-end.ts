/** Without the blanks at its end, but with the tabs there, which are empty cells of a row. */
export const withoutBlankEnd = (text: string): string => text.replace(/(?<![^\S\t])[^\S\t]+$/, '')
