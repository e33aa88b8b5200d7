/**
 * Ends what agents leave running, and deletes worktrees that nobody needs.
 *
 * What a person selects goes through monitorReapService.ts: it names exactly what is meant, and does it once that is
 * confirmed.
 *   reapSelection      what a selection means
 *   reapManifest       the text of the confirmation, as data; reapManifestStash keeps it for a minute
 *   reapFingerprint    whether the targets are still the same
 *   reapExecutor       ends processes, then removes worktrees by worktreePruner
 *
 * The rest works by itself: codexBrokerReaper, prototypeServerReaper and testWorkerOrphanReaper end what surely serves
 * nobody any more, and mcpOrphanTripwire only reports.
 */
export { CodexBrokerReaper } from './codexBrokerReaper';
export { McpOrphanTripwire } from './mcpOrphanTripwire';
export { MonitorReapService } from './monitorReapService';
export { PrototypeServerReaper } from './prototypeServerReaper';
export { ReapExecutorImpl } from './reapExecutor';
export { TestWorkerOrphanReaper } from './testWorkerOrphanReaper';
export { createWorktreePruner } from './worktreePruner';
