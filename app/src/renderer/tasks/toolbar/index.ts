/** The controls under the chat input, with which the user says how the next task runs. */
export { addFiles } from './files'
export { openKbSelectModal, updateKbToggleLabel } from './knowledge-bases'
export { openMainFilePicker } from './main-file'
export { applyModeUI, renderToolbarSelects } from './selects'
export { openSkillPicker } from './skill-picker'
