/**
 * The page script of the flows' canvas and test bench. It has dialog slot and toasts from the main script.
 *
 * Its modules import single files of `common`, never `state` or the dialog slot.
 */
import { openEdit } from './flows/editor'
import { openTest } from './flows/test-bench'
import { traceHtml } from './flows/trace'

Object.assign(window, {
  FlowEditor: { openEdit, openTest, traceHtml },
  openFlowEditModal: openEdit,
  openFlowTestModal: openTest,
})
