/** One entry of a project's inbox, and the words in which its writers and readers speak about it. */
import { isRecord } from '../utils/isRecord';
import { parsedJson } from '../utils/parsedJson';
import type { BacklogEntityType } from './backlog';

export { readMarkdownSection, upsertMarkdownSection } from '../utils/annotatedSections';

export const REVIEW_ITEM_KINDS = ['finding', 'permission', 'decision', 'human_task', 'notification'] as const;
export type ReviewItemKind = (typeof REVIEW_ITEM_KINDS)[number];

/** An item leaves "pending" once and never comes back. */
export const REVIEW_ITEM_STATUSES = ['pending', 'resolved', 'dismissed'] as const;
export type ReviewItemStatus = (typeof REVIEW_ITEM_STATUSES)[number];

/** Who has to act. What is kept for the machine alone is never listed for a person and holds up no run. */
export type ReviewItemAudience = 'human' | 'machine';

export type FindingSeverity = 'info' | 'warning' | 'error';

/** Highest first. A finding that nobody has judged yet has none. */
export const FINDING_PRIORITIES = ['P0', 'P1', 'P2'] as const;
export type FindingPriority = (typeof FINDING_PRIORITIES)[number];

export function isFindingPriority(value: unknown): value is FindingPriority {
  return FINDING_PRIORITIES.some((priority) => priority === value);
}

/**
 * An item as everybody but its table sees it. A finding stays "pending" through its whole triage: `staged_at`
 * says that a person wants it done, `selected` that the next compound run takes it.
 */
export interface ReviewItem {
  id: string;
  project_id: number;
  run_id: string | null;
  /** What the item is about. */
  entity_type: BacklogEntityType | null;
  entity_id: string | null;
  kind: ReviewItemKind;
  status: ReviewItemStatus;
  /** Whether its run stands still until it is settled. */
  blocking: boolean;
  audience: ReviewItemAudience;
  title: string;
  /** Markdown. */
  body: string | null;
  severity: FindingSeverity | null;
  priority: FindingPriority | null;
  staged_at: string | null;
  selected: boolean;
  /** Who filed it; for some writers also what keeps them from filing it twice. */
  source: string | null;
  payload: ReviewItemPayload | null;
  created_at: string;
  updated_at: string;
  resolved_by: string | null;
  resolution: string | null;
}

/** The fields of each kind stand in the records below; other writers may add their own. */
export type ReviewItemPayload = Record<string, unknown>;

export interface FindingLocation {
  path: string;
  line?: number;
}

export interface PermissionPayload extends ReviewItemPayload {
  kind: 'permission';
  toolName: string;
  toolInput: Record<string, unknown>;
  approvalId: string;
}

export interface DecisionPayload extends ReviewItemPayload {
  kind: 'decision';
  /** Which gate asks. */
  gate?: string;
  /** The step has failed, and the question is how the run goes on. */
  isAboutFailure?: true;
  /** The step that does the tasks of the sprint, when some of them have failed. */
  failedTasksAt?: string;
  /** What was decided and where, once it is. */
  resolvedOutcome?: GateVerdict;
  resolvedSurface?: DecisionSurface;
}

/** Where a person decided. */
export const DECISION_SURFACES = ['queue', 'session', 'monitor'] as const;
export type DecisionSurface = (typeof DECISION_SURFACES)[number];

export interface ReviewItemChangedEvent {
  projectId: number;
  reviewItemId: string;
  action: string;
  item: ReviewItem;
}

/** The items that agents' open questions and tool calls have in the inbox. */
export const QUESTION_SOURCE = 'question';
export const APPROVAL_SOURCE = 'approval';
/** A question whose agent session ended before somebody answered. Only an answer settles it. */
export const ASK_USER_QUESTION_RECOVERY_SOURCE = 'ask-user-question-recovery';
/** Followed by the id of the step whose gate is open. */
export const HUMAN_GATE_SOURCE_PREFIX = 'gate:human-step:';
/** An idea is too large to be planned with others. It belongs to no step. */
export const SIZE_GUARD_SOURCE = `${HUMAN_GATE_SOURCE_PREFIX}idea-size-guard`;
export const SYSTEMIC_PAUSE_SOURCE_PREFIX = 'gate:systemic-pause:';
/** Followed by the agent's role. */
export const AGENT_SOURCE_PREFIX = 'agent:';
/** Items about idle sessions, which older releases filed. */
export const IDLE_REVIEW_SOURCE_PREFIX = 'idle-session:';

/** The section in which the supervisor says what it would decide. */
export const SUPERVISOR_RECOMMENDATION_HEADING = 'Supervisor recommendation';

/** How a finding ended, as the beginning of its resolution. */
export const RESOLUTION_PREFIX_PROMOTED = 'promoted:';
export const RESOLUTION_PREFIX_FIXED = 'fixed:';
export const RESOLUTION_PREFIX_TRIAGED = 'triaged:';

export type ResolutionKind = 'promoted' | 'fixed' | 'triaged' | 'other';

export function parseResolutionKind(resolution: string | null): ResolutionKind | null {
  if (resolution === null) return null;
  if (resolution.startsWith(RESOLUTION_PREFIX_PROMOTED)) return 'promoted';
  if (resolution.startsWith(RESOLUTION_PREFIX_FIXED)) return 'fixed';
  if (resolution.startsWith(RESOLUTION_PREFIX_TRIAGED)) return 'triaged';
  return 'other';
}

export const GATE_VERDICTS = ['approve', 'reject', 'revise'] as const;
export type GateVerdict = (typeof GATE_VERDICTS)[number];

/** What a person decided at a gate. Stored as "revise[modifier]: note". */
export interface GateResolution {
  verdict: GateVerdict;
  modifier?: string;
  note?: string;
}

/** An approval that leaves the open findings aside. */
export const GATE_RESOLUTION_MODIFIER_NO_FINDINGS = 'no-findings';

export function composeGateResolution({ verdict, modifier, note }: GateResolution): string {
  const bracketed = modifier?.trim() ? `[${modifier.trim()}]` : '';
  const explained = note?.trim() ? `: ${note.trim()}` : '';
  return `${verdict}${bracketed}${explained}`;
}

const GATE_RESOLUTION = /^(approve|reject|revise)\s*(?:\[([^\]]*)\]\s*)?(?::(.*))?$/is;

/** Null for everything else that a resolution may hold, which has readers of its own. */
export function parseGateResolution(value: unknown): GateResolution | null {
  const parts = typeof value === 'string' ? GATE_RESOLUTION.exec(value.trim()) : null;
  if (!parts) return null;
  const [, verdict, modifier, note] = parts;
  return {
    verdict: verdict!.toLowerCase() as GateVerdict,
    ...(modifier?.trim() && { modifier: modifier.trim().toLowerCase() }),
    ...(note?.trim() && { note: note.trim() }),
  };
}

/** What a person said to each idea of a batch, by the idea's display ref. */
export type VerdictMap = Record<string, 'approve' | 'deny'>;

/** The prefixes keep the two kinds of maps from being read as each other. */
export const RESOLUTION_PREFIX_IDEA_VERDICTS = 'idea-verdicts:';
export const RESOLUTION_PREFIX_DESIGN_VERDICTS = 'design-verdicts:';

export function isIdeaVerdict(value: unknown): value is VerdictMap[string] {
  return value === 'approve' || value === 'deny';
}

export function serializeIdeaVerdictMap(verdicts: VerdictMap): string {
  return RESOLUTION_PREFIX_IDEA_VERDICTS + JSON.stringify(verdicts);
}

export function parseIdeaVerdictMap(resolution: unknown): VerdictMap | null {
  return parseVerdictMap(RESOLUTION_PREFIX_IDEA_VERDICTS, resolution);
}

export function serializeDesignVerdictMap(verdicts: VerdictMap): string {
  return RESOLUTION_PREFIX_DESIGN_VERDICTS + JSON.stringify(verdicts);
}

export function parseDesignVerdictMap(resolution: unknown): VerdictMap | null {
  return parseVerdictMap(RESOLUTION_PREFIX_DESIGN_VERDICTS, resolution);
}

function parseVerdictMap(prefix: string, resolution: unknown): VerdictMap | null {
  if (typeof resolution !== 'string' || !resolution.startsWith(prefix)) return null;
  const stored = parsedJson(resolution.slice(prefix.length));
  if (!isRecord(stored)) return null;
  const verdicts = Object.entries(stored).filter((entry): entry is [string, VerdictMap[string]] =>
    isIdeaVerdict(entry[1]),
  );
  return verdicts.length > 0 ? Object.fromEntries(verdicts) : null;
}
