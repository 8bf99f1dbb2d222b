/**
 * The script guard stands between agents and the scripts that they start on the user's machine: it judges a script
 * before it runs (`policy.ts`), has Python's deletions watched while it runs (`assets/py-guard`), and writes down what
 * it kept scripts from and what trusted ones did.
 */
export { appendAuditLog, auditLogPath, readGuardRecords, resetGuardLog } from './audit-log'
export { normalizePathKey, sha256File } from './fingerprint'
export { buildGuardEnv, ensurePyGuard, guardFolderIn } from './guard-folder'
export { evaluateScriptPolicy, type ScriptPolicyDecision } from './policy'
export { changedByOthersText, describeGuardRecords, isDocumentAct } from './report'
