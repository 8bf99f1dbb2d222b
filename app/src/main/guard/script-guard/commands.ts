/** The commands of all shells that delete files, and those that move them. */
export const DELETING = 'Remove-Item|del|erase|rmdir|rd|rm'
export const MOVING = 'Move-Item|move|mv'
/** PowerShell's short names for the same, which are no programs. */
export const SHORT_DELETING = 'ri'
export const SHORT_MOVING = 'mi'
