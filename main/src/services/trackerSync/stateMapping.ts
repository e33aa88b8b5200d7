/** Where the issues of a tracker's states stand on the board, and the state that a stage asks the tracker for. */
import { STAGE_POSITIONS } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import {
  MAPPING_TARGETS,
  type StateMapping,
  TARGET_OF_GROUP,
  type TrackerMappingTarget,
  type TrackerState,
  type TrackerStateGroup,
} from '../../../../shared/types/trackerSync';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { selectBoardStages } from '../../orchestrator/backlog/stages';

export function seedDefaultMapping(states: readonly TrackerState[]): StateMapping {
  return Object.fromEntries(states.map(({ id, group }) => [id, TARGET_OF_GROUP[group]]));
}

/** What the user chose over what the groups say. Choices that nobody understands count as none. */
export function resolveEffectiveMapping(
  states: readonly TrackerState[],
  storedJson: string | null,
): StateMapping {
  return { ...seedDefaultMapping(states), ...parseStateMapping(storedJson) };
}

export function parseStateMapping(storedJson: string | null): StateMapping {
  const stored = parsedJson(storedJson);
  const entries = Object.entries(isRecord(stored) ? stored : {});
  return Object.fromEntries(
    entries.filter((entry): entry is [string, TrackerMappingTarget] => isMappingTarget(entry[1])),
  );
}

function isMappingTarget(value: unknown): value is TrackerMappingTarget {
  return MAPPING_TARGETS.some((target) => target === value);
}

/** Ids of the project's stages; empty where its board lacks one, which is no stage's id. */
export interface StageIds {
  idea: string;
  ready: string;
  inDevelopment: string;
  done: string;
  wontdo: string;
}

export function resolveStageIds(db: DatabaseLike, projectId: number): StageIds {
  const stages = selectBoardStages(db, projectId);
  const at = (position: number) => stages.find((stage) => stage.position === position)?.id ?? '';
  return {
    idea: at(STAGE_POSITIONS.idea),
    ready: at(STAGE_POSITIONS.readyForDevelopment),
    inDevelopment: at(STAGE_POSITIONS.inDevelopment),
    done: at(STAGE_POSITIONS.done),
    wontdo: at(STAGE_POSITIONS.wontDo),
  };
}

/** Null when issues of such a state leave the board alone. */
export function mappingTargetToStageId(
  target: TrackerMappingTarget | undefined,
  stageIds: StageIds,
): string | null {
  return target === undefined || target === 'dont' || target === 'indev' ? null : stageIds[target];
}

/** What we ask of a tracker: a state of one of these groups. */
export const WRITE_BACK_GROUPS = ['started', 'completed', 'cancelled'] as const;
export type WriteBackGroup = (typeof WRITE_BACK_GROUPS)[number];

export function isWriteBackGroup(value: unknown): value is WriteBackGroup {
  return WRITE_BACK_GROUPS.some((group) => group === value);
}

/** Null for a stage that is not written back. */
export function stageIdToWriteBackGroup(stageId: string, stageIds: StageIds): WriteBackGroup | null {
  switch (stageId) {
    case '':
      return null;
    case stageIds.inDevelopment:
      return 'started';
    case stageIds.done:
      return 'completed';
    case stageIds.wontdo:
      return 'cancelled';
    default:
      return null;
  }
}

export function groupOfState(states: readonly TrackerState[], stateId: string): WriteBackGroup | null {
  const group = states.find((state) => state.id === stateId)?.group;
  return isWriteBackGroup(group) ? group : null;
}

/**
 * The state that a write of `group` chooses, or null when the tracker has none. Where nothing can be cancelled, an
 * issue that won't be done is closed like a finished one.
 */
export function pickWriteBackState(
  states: readonly TrackerState[],
  mapping: StateMapping,
  group: WriteBackGroup,
): TrackerState | null {
  const ofGroup = (wanted: TrackerStateGroup) => states.find((state) => state.group === wanted);
  const chosen = group === 'started' ? states.find(({ id }) => mapping[id] === 'indev') : undefined;
  const closed = group === 'cancelled' ? ofGroup('completed') : undefined;
  return chosen ?? ofGroup(group) ?? closed ?? null;
}
