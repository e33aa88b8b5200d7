/** Which work a connection may do now. */
import type { DirectionMode, GatedMode } from '../../../../shared/types/trackerSync';
import { type ConnectionRow, effectiveStatusSyncMode, type OutboxKind, STATE_WRITE_KINDS } from './store';
import type { Directions } from './syncContext';

/** "manual" is the user's "Sync now". */
export type Trigger = 'auto' | 'manual';

export const STATUS_OUTBOX_KINDS = STATE_WRITE_KINDS;
/**
 * A sub-issue goes out under the same mode as a top-level issue: both follow push_mode.
 */
export const PUSH_OUTBOX_KINDS: readonly OutboxKind[] = ['create_issue', 'create_sub_issue'];
export const CONTENT_OUTBOX_KINDS: readonly OutboxKind[] = ['update_content'];
export const ARCHIVE_OUTBOX_KINDS: readonly OutboxKind[] = ['archive_issue'];

/**
 * A manual trigger gives true whatever the mode is, so a mode that can be "off" has to go through
 * gatedDirectionRuns.
 */
export function directionRuns(mode: DirectionMode, trigger: Trigger): boolean {
  return mode === 'auto' || trigger === 'manual';
}

/**
 * "off" beats the trigger. Mode "manual" waits in an automatic run and goes with "Sync now".
 */
export function gatedDirectionRuns(mode: GatedMode, trigger: Trigger): boolean {
  return mode !== 'off' && directionRuns(mode, trigger);
}

/** The writes that a run may send. All others keep waiting in their order. */
export function drainKinds(connection: ConnectionRow, trigger: Trigger): OutboxKind[] {
  const { push_mode, content_sync_mode, archive_sync_mode } = connection;
  // With push on "auto", content on "manual" and the other two "off", an automatic run gets the
  // two create kinds, and "Sync now" gets update_content as well.
  return [
    ...(gatedDirectionRuns(effectiveStatusSyncMode(connection), trigger) ? STATUS_OUTBOX_KINDS : []),
    ...(directionRuns(push_mode, trigger) ? PUSH_OUTBOX_KINDS : []),
    ...(gatedDirectionRuns(content_sync_mode, trigger) ? CONTENT_OUTBOX_KINDS : []),
    ...(gatedDirectionRuns(archive_sync_mode, trigger) ? ARCHIVE_OUTBOX_KINDS : []),
  ];
}

export interface UndrainableKinds {
  kinds: readonly OutboxKind[];
  reason: string;
}

/** Not even "Sync now" sends these, yet each of them would hold up what comes in for its issue. */
export function undrainableKinds(connection: ConnectionRow): UndrainableKinds[] {
  // Push is left out because a manual run sends its kinds in any mode.
  const gated = [
    { name: 'status', mode: effectiveStatusSyncMode(connection), kinds: STATUS_OUTBOX_KINDS },
    { name: 'content', mode: connection.content_sync_mode, kinds: CONTENT_OUTBOX_KINDS },
    { name: 'archive', mode: connection.archive_sync_mode, kinds: ARCHIVE_OUTBOX_KINDS },
  ];
  // Writes under "manual" stay out of this list, since the next "Sync now" can still send them.
  return gated
    .filter(({ mode }) => mode === 'off')
    .map(({ name, kinds }) => ({
      kinds,
      reason: `cancelled — ${name} sync is off for this connection`,
    }));
}

export function inboundDirections(connection: ConnectionRow, trigger: Trigger): Directions {
  const status = effectiveStatusSyncMode(connection);
  // A status on "manual" is "held" in an automatic pass, which still counts what waits. "off" is
  // tested first, or it would look held, too.
  return {
    pull: directionRuns(connection.pull_mode, trigger),
    status: status === 'off' ? 'off' : directionRuns(status, trigger) ? 'runs' : 'held',
  };
}
