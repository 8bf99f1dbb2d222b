/** The look of the menu bar, the boxes and the file dialogs: that of the page, in the shell's own words. */
export const STYLES = `
:host {
  --ink: #1b2333; --ink-soft: #545f73; --ink-faint: #616b80;
  --ground: #f3f5f9; --paper: #fff; --hover: #eef1f6; --line: #e4e8ef; --line-strong: #cbd2de; --line-field: #8a94a6;
  --accent: #2f5bd3; --accent-strong: #244bb5; --accent-soft: #eaf0fd;
  --warn: #8f5a00; --warn-soft: #fdf2d9; --bad: #bf332c; --bad-soft: #fcecea;

  all: initial;
  position: fixed;
  z-index: 2147483647;
  inset: 0 0 auto;
  color: var(--ink);
  font: 14px/1.5 'Segoe UI', 'Microsoft YaHei UI', 'PingFang SC', 'Noto Sans CJK SC', system-ui, sans-serif;
  color-scheme: light;
}
* { box-sizing: border-box; }
[hidden] { display: none !important; }
button, input, select { color: inherit; font: inherit; }
button {
  flex: none; min-height: 32px; padding: 0 14px; border: 1px solid var(--line-strong); border-radius: 6px;
  background: var(--paper); white-space: nowrap; cursor: pointer;
}
button:hover { background: var(--hover); }
button.main { border-color: var(--accent); color: #fff; background: var(--accent); }
button.main:hover { background: var(--accent-strong); }
button:disabled { opacity: 0.5; cursor: default; }
input, select { min-width: 0; min-height: 32px; padding: 0 10px; border: 1px solid var(--line-field); border-radius: 6px; background: var(--paper); }
select {
  padding-right: 30px; appearance: none;
  background: var(--paper) url("data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' width='10' height='6' fill='none' stroke='%23545f73' stroke-width='1.6' stroke-linecap='round' stroke-linejoin='round'%3E%3Cpath d='M1 1l4 4 4-4'/%3E%3C/svg%3E") right 11px center no-repeat;
}
:focus-visible { outline: 2px solid var(--accent); outline-offset: 1px; }
input:focus, select:focus { border-color: var(--accent); outline: 0; box-shadow: 0 0 0 3px rgb(47 91 211 / 0.18); }
::placeholder { color: var(--ink-faint); }
::-webkit-scrollbar { width: 10px; }
::-webkit-scrollbar-thumb { border: 2px solid transparent; border-radius: 99px; background: var(--line-strong) padding-box; }
::-webkit-scrollbar-thumb:hover { background-color: var(--line-field); }

.menu-bar { display: flex; align-items: center; height: 30px; padding: 0 6px; background: var(--ground); border-bottom: 1px solid var(--line); font-size: 13px; user-select: none; }
.menu { position: relative; }
.menu-title { min-height: 24px; padding: 0 10px; border: 0; border-radius: 5px; background: none; }
.menu-title:hover, .menu-title[aria-expanded='true'] { background: #e3e8f1; }
.menu-items { position: absolute; top: 27px; left: 0; min-width: 190px; padding: 5px; border: 1px solid var(--line); border-radius: 8px; background: var(--paper); box-shadow: 0 8px 28px rgb(20 30 50 / 0.2); }
.menu-item { display: flex; align-items: center; gap: 24px; width: 100%; min-height: 28px; padding: 0 10px; border: 0; border-radius: 5px; background: none; text-align: left; }
.menu-item:hover, .menu-item:focus { outline: 0; background: var(--accent-soft); }
.menu-item kbd { margin-left: auto; color: var(--ink-faint); font: inherit; font-size: 12px; }
.menu-items hr { margin: 5px 4px; border: 0; border-top: 1px solid var(--line); }
.menu-label { margin-left: auto; padding: 0 8px; color: var(--ink-faint); font-size: 12px; }

dialog { flex-direction: column; padding: 0; border: 0; border-radius: 12px; color: var(--ink); background: var(--paper); box-shadow: 0 16px 48px rgb(20 30 50 / 0.24); outline: 0; }
dialog[open] { display: flex; }
dialog::backdrop { background: rgb(20 30 50 / 0.4); }
dialog header { flex: none; padding: 14px 20px 10px; font-weight: 600; font-size: 15px; }
dialog footer { display: flex; flex: none; align-items: center; justify-content: flex-end; gap: 8px; padding: 12px 20px; border-top: 1px solid var(--line); }

.message { width: 460px; max-width: 92%; max-height: 86%; }
.message section { display: flex; gap: 14px; min-height: 0; overflow-y: auto; padding: 6px 20px 18px; }
.message p { margin: 0; overflow-wrap: anywhere; white-space: pre-wrap; }
.message-text { font-weight: 600; }
.detail { padding-top: 6px; color: var(--ink-soft); font-size: 13px; line-height: 1.7; }
.sign { display: grid; flex: none; place-items: center; width: 30px; height: 30px; border-radius: 50%; color: var(--accent); background: var(--accent-soft); font-weight: 700; font-size: 17px; }
.sign.warning { color: var(--warn); background: var(--warn-soft); }
.sign.error { color: var(--bad); background: var(--bad-soft); }

.browse { width: 780px; max-width: 92%; height: 560px; max-height: 90%; }
.path-row, .folder-form, .name-row { display: flex; flex: none; align-items: center; gap: 8px; padding: 0 20px 10px; }
.path-field, .folder-form input, .name-field { flex: 1; }
.icon { display: grid; place-items: center; width: 32px; padding: 0; }
svg { width: 18px; height: 18px; fill: none; stroke: var(--ink-soft); stroke-width: 1.6; stroke-linecap: round; stroke-linejoin: round; }
.columns { display: grid; flex: 1; grid-template-columns: 150px minmax(0, 1fr); min-height: 0; border-top: 1px solid var(--line); }
.places { display: flex; flex-direction: column; gap: 2px; overflow-y: auto; padding: 8px; border-right: 1px solid var(--line); background: var(--ground); }
.place { overflow: hidden; min-height: 30px; padding: 0 10px; border: 0; background: none; text-align: left; text-overflow: ellipsis; }
.place:hover { background: #e3e8f1; }
.place.on { color: var(--accent); background: var(--accent-soft); }
.files { overflow-y: auto; padding: 6px 8px; user-select: none; }
.files[aria-busy] { opacity: 0.4; cursor: progress; transition: opacity 0.2s 0.3s; }
.files:focus-visible { outline-offset: -2px; }
.file { display: grid; grid-template-columns: 18px minmax(0, 1fr) 124px 64px; align-items: center; gap: 8px; height: 30px; padding: 0 8px; border-radius: 5px; color: var(--ink-faint); font-size: 12px; content-visibility: auto; contain-intrinsic-height: 30px; }
.file:hover { background: var(--hover); }
.file[aria-selected='true'] { background: var(--accent-soft); }
.file svg.folder { fill: #f6dfa4; stroke: #b98a1f; }
.file-name { overflow: hidden; color: var(--ink); font-size: 14px; text-overflow: ellipsis; white-space: nowrap; }
.file-size { text-align: right; }
.empty { margin: 48px 0; color: var(--ink-faint); text-align: center; }
.name-row { padding-top: 12px; border-top: 1px solid var(--line); }
.name-row + footer { border-top: 0; padding-top: 0; }
.status { flex: 1; overflow: hidden; color: var(--ink-soft); font-size: 13px; text-overflow: ellipsis; word-break: keep-all; }
.status.bad { color: var(--bad); }
.filter-field { max-width: 200px; }

/* In Windows' contrast themes surfaces have one colour, and there are no shadows. */
@media (forced-colors: active) {
  dialog { border: 2px solid CanvasText; }
  input:focus, select:focus, .menu-item:focus { outline: 2px solid Highlight; }
  .file[aria-selected='true'], .place.on { color: HighlightText; background: Highlight; forced-color-adjust: none; }
  .file[aria-selected='true'] .file-name { color: inherit; }
  select { background-image: none; appearance: auto; }
}

/* A window that is hardly larger than its box is the box. */
@media (max-width: 560px) {
  .message { width: 100%; max-width: 100%; height: 100%; max-height: 100%; border-radius: 0; box-shadow: none; }
  .message section { flex: 1; }
  .message header { display: none; }
  .message section { padding-top: 20px; }
}
`
