/** What becomes of an issue and its item when either has changed since both were last equal. Decides, and writes nothing. */
import type { ConflictField } from '../../../../shared/types/trackerSync';
import type { EntityContent } from '../../orchestrator/backlog/changes';
import type { ContentField, TrackerIssue } from './adapterTypes';
import type { OutboundStamps, TrackerBaseline } from './baseline';
import { localCategoryForToken } from './categoryMapping';
import { agreesWithRemote, CONTENT_FIELDS, isSameRemotely } from './fieldComparison';
import { joinBody, splitBody } from './issueTexts';
import { localPriorityForToken } from './priorityMapping';
import {
  groupOfState,
  mappingTargetToStageId,
  pickWriteBackState,
  stageIdToWriteBackGroup,
} from './stateMapping';
import type { LocalEntity, SyncContext } from './syncContext';

type Rules = Pick<SyncContext, 'states' | 'stateMapping' | 'stageIds' | 'fields'>;

/** A field that both sides have changed, each in its own way. */
export interface FieldConflict {
  field: ConflictField;
  /** Stages by their id, priorities and categories in the tracker's words. */
  localValue: string | null;
  remoteValue: string | null;
  /** Our value for the tracker's word. */
  remoteLocalValue?: string;
}

export interface Merge {
  /** Content that only the tracker has changed. */
  taken: Partial<Record<ContentField, EntityContent>>;
  /** The stage to which only the tracker has moved it. */
  stageId: string | null;
  conflicts: FieldConflict[];
  /** New words of the tracker that mean nothing here. */
  unmapped: number;
  /** The tracker reports the state that we have asked for. */
  isEcho: boolean;
}

export function mergeIssue(
  rules: Rules,
  local: LocalEntity,
  baseline: TrackerBaseline,
  stamps: OutboundStamps,
  issue: TrackerIssue,
): Merge {
  const isEcho = isOwnWrite(rules, baseline, stamps, issue);
  const merge: Merge = { taken: {}, stageId: null, conflicts: [], unmapped: 0, isEcho };
  for (const field of CONTENT_FIELDS) {
    if (isSameRemotely(field, issue, baseline)) continue;
    const taken = remoteContent(rules, field, local, issue);
    if (!taken) {
      if (field !== 'title' && issue[field] !== null) merge.unmapped += 1;
    } else if (!agreesWithRemote(field, local, issue, rules.fields)) {
      if (agreesWithRemote(field, local, baseline, rules.fields)) merge.taken[field] = taken;
      else merge.conflicts.push(contentConflict(rules, field, local, issue));
    }
  }
  if (!isEcho) mergeStage(rules, local, baseline, issue, merge);
  return merge;
}

/** The change that gives the item the tracker's value, or null when there is no such value here. */
export function remoteContent(
  { fields }: Pick<Rules, 'fields'>,
  field: ContentField,
  local: Pick<LocalEntity, 'body'>,
  issue: Pick<TrackerIssue, ContentField>,
): EntityContent | null {
  switch (field) {
    case 'title':
      return issue.title.trim() ? { title: issue.title } : null; // nothing stands on the board without one
    case 'description':
      return { body: joinBody(issue.description, splitBody(local.body).footer) || null };
    case 'priority': {
      const priority = localPriorityForToken(fields.priority, issue.priority);
      return priority && { priority };
    }
    case 'category': {
      const category = localCategoryForToken(fields.category, issue.category);
      return category && { category };
    }
  }
}

function contentConflict(
  { fields }: Rules,
  field: ContentField,
  local: LocalEntity,
  issue: TrackerIssue,
): FieldConflict {
  switch (field) {
    case 'title':
      return { field, localValue: local.title, remoteValue: issue.title };
    case 'description':
      return { field, localValue: splitBody(local.body).description, remoteValue: issue.description };
    case 'priority':
      return {
        field,
        localValue: fields.priority.toProvider[local.priority] ?? null,
        remoteValue: issue.priority,
        remoteLocalValue: localPriorityForToken(fields.priority, issue.priority) ?? undefined,
      };
    case 'category':
      return {
        field,
        localValue: fields.category.toProvider[local.category] ?? null,
        remoteValue: issue.category,
        remoteLocalValue: localCategoryForToken(fields.category, issue.category) ?? undefined,
      };
  }
}

function mergeStage(
  rules: Rules,
  local: LocalEntity,
  baseline: TrackerBaseline,
  issue: TrackerIssue,
  merge: Merge,
): void {
  const stageId = stageOfState(rules, issue.stateId);
  if (stageId === null || stageId === stageOfState(rules, baseline.stateId)) return;
  const isOurs = splitBody(local.body).origin === null;
  if (stageAgrees(rules, local.stage_id, issue.stateId, isOurs)) return;
  if (stageAgrees(rules, local.stage_id, baseline.stateId, isOurs)) merge.stageId = stageId;
  else merge.conflicts.push({ field: 'stage', localValue: local.stage_id, remoteValue: stageId });
}

/** Where an item that was here before its link has to go, or null when it stands well. */
export function stageToAdopt(rules: Rules, local: LocalEntity, stateId: string): string | null {
  const isOurs = splitBody(local.body).origin === null;
  return stageAgrees(rules, local.stage_id, stateId, isOurs) ? null : stageOfState(rules, stateId);
}

/** Null when the state has no place on the board. */
export function stageOfState({ stateMapping, stageIds }: Rules, stateId: string): string | null {
  return mappingTargetToStageId(stateMapping[stateId], stageIds);
}

/**
 * Whether an item on this stage has not moved away from the state. Most stages are never written back, so several of
 * them stand for one state.
 */
function stageAgrees(rules: Rules, stageId: string, stateId: string, isOurs: boolean): boolean {
  const { states, stateMapping, stageIds } = rules;
  const target = stateMapping[stateId];
  if (target === undefined || target === 'dont') return true; // a state without a place tells nothing
  if (stageOfState(rules, stateId) === stageId) return true;
  const wanted = stageIdToWriteBackGroup(stageId, stageIds);
  const group = groupOfState(states, stateId);
  if (wanted) return wanted === group || pickWriteBackState(states, stateMapping, wanted)?.id === stateId;
  // Work that has stopped is ready again, while its issue stays in progress.
  if (target === 'indev') return stageId === stageIds.ready;
  // What we have filed began wherever its tracker puts new issues.
  return isOurs && group === null;
}

/** Until the baseline knows of our last write, the state that such a write chooses is no news. */
function isOwnWrite(
  { states, stateMapping }: Rules,
  baseline: TrackerBaseline,
  { lastWrittenGroup }: OutboundStamps,
  issue: TrackerIssue,
): boolean {
  if (!lastWrittenGroup || groupOfState(states, baseline.stateId) === lastWrittenGroup) return false;
  return pickWriteBackState(states, stateMapping, lastWrittenGroup)?.id === issue.stateId;
}
