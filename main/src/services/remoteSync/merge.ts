/**
 * What becomes of one entity when values of several computers meet. The service decides between two edits; these rules
 * see to it that no edit made here is overwritten before it has, and that nothing travels back as an edit that is none.
 */
import type { PushedField, PushResult, WireEntity } from '../../../../shared/types/remoteSyncWire';
import { isSameValue } from './canonical';
import { type EntityProjection, SYNCED_FIELDS } from './projection';
import type { SyncEntityState } from './store';

export function newState(
  projectId: number,
  { entityType, entityId, ref }: Pick<SyncEntityState, 'entityType' | 'entityId' | 'ref'>,
): SyncEntityState {
  const maps = { base: {}, dirty: {}, inbox: {}, pendingDelete: null };
  return { entityType, entityId, projectId, ref, version: 0, ...maps };
}

/** Whether somebody has changed the field here since it was last agreed on. */
export function isEdited({ base }: SyncEntityState, local: EntityProjection, field: string): boolean {
  const agreed = base[field];
  return !agreed || !isSameValue(agreed.value, local.fields[field]);
}

/** Only what is newer than all that is known waits to be applied, so that our own changes pass by when they return. */
export function takeIn(state: SyncEntityState, { ref, deleted, fields }: WireEntity): void {
  if (deleted) {
    state.pendingDelete ??= { reason: 'pending' };
    return;
  }
  state.ref = ref;
  for (const [field, { value, v, hlc }] of Object.entries(fields)) {
    const known = Math.max(state.base[field]?.v ?? 0, state.inbox[field]?.v ?? 0);
    if (v > known) state.inbox[field] = { value, v, hlc, reason: 'pending' };
  }
}

/** The value that came in now stands here. */
export function agree(state: SyncEntityState, field: string): void {
  const taken = state.inbox[field];
  if (!taken) return;
  const { value, v, hlc } = taken;
  state.base[field] = { value, v, hlc };
  delete state.inbox[field];
  if (isSameValue(state.dirty[field]?.value, value)) delete state.dirty[field];
}

/**
 * An entity that was just made from what came in. What it was born with counts as agreed on, or each value that still
 * waits would go back as an edit.
 */
export function beginFromRow(state: SyncEntityState, local: EntityProjection): void {
  for (const field of SYNCED_FIELDS[state.entityType]) {
    state.base[field] ??= { value: local.fields[field], v: 0, hlc: '' };
  }
}

/** The service's word on what was sent. */
export function settleFields(
  state: SyncEntityState,
  sent: Record<string, PushedField>,
  answers: PushResult['fields'],
): void {
  for (const [field, answer] of Object.entries(answers)) {
    const value = sent[field]?.value;
    // A value that has lost is no edit any more, and the winner is still newer than it.
    const { v, hlc } = answer.status === 'lost' ? (state.base[field] ?? { v: 0, hlc: '' }) : answer;
    state.base[field] = { value, v, hlc };
    if (isSameValue(state.dirty[field]?.value, value)) delete state.dirty[field];
    const waiting = state.inbox[field];
    if (waiting && waiting.v <= v) delete state.inbox[field];
  }
}
