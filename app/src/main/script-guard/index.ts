/**
 * The script guard stands between agents and the scripts that they start on the user's machine.
 */
export { appendAuditLog, auditLogPath, readGuardRecords, resetGuardLog } from './audit-log'
export { normalizePathKey, sha256File } from './fingerprint'
