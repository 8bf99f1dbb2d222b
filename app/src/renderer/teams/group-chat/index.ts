/**
 * What the full-screen chats of teams and management groups have in common: the frame with its splitter and its chip,
 * the messages, the composer, and the rows of the side panel. A view puts these together and owns what they show.
 */
export { composerHtml, watchComposer } from './composer'
export { closeChat, groupChatHtml, minimizeChat, openChat, restoreChat } from './frame'
export { clipStr, md2html, messageKey, shownText } from './message'
export { appendMessage, drawMessages, watchMessages, withArrived } from './message-list'
export { historyRow, memberRow, ownerRow, standingOf } from './side-rows'
