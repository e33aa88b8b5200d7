/** The picture of a run that stands in every prompt of its supervisor. */
import type { SprintLane } from '../../../../../shared/types/sprintBatch';
import type { UnifiedMessage } from '../../../../../shared/types/unifiedMessage';
import { fencedMarkdown, oneLine } from '../../../../../shared/utils/foreignText';
import type { RunDigest } from '../../runs/runDigestReader';
import type { StepResult } from '../../runs/stepResultStore';

/**
 * Lanes and `lanesUnavailable` belong together: a failed read leaves `lanes` empty, so the flag
 * has to be looked at before the list is.
 */
export interface HistorySnapshot {
  /** Oldest first. */
  conversation: readonly Pick<UnifiedMessage, 'role' | 'segments'>[];
  steps: readonly Pick<StepResult, 'stepId' | 'phaseId' | 'outcome' | 'attempts' | 'error'>[];
  lanes: readonly Pick<
    SprintLane,
    'taskId' | 'ref' | 'status' | 'currentStepId' | 'attempts' | 'blockedByRefs'
  >[];
  /** They could not be read, which is not the same as having none. */
  lanesUnavailable?: boolean;
  /**
   * Set when the reader was asked for it. Without it digestRunSection gives an empty string and
   * the prompt has no such sections.
   */
  runDigest?: RunDigest;
}

export const MAX_DIGEST_TURNS = 12;

export function digestSteps(steps: HistorySnapshot['steps']): string {
  if (steps.length === 0) return '- (no step results recorded yet)';
  return steps
    .map(({ stepId, phaseId, outcome, attempts, error }) => {
      // Steps outside a phase get no brackets, so the line reads `- build: failed (attempts: 2)`
      // and not `- build []: failed`.
      const phase = phaseId ? ` [${phaseId}]` : '';
      return `- ${stepId}${phase}: ${outcome} (attempts: ${attempts})${error ? ` — ${error}` : ''}`;
    })
    .join('\n');
}

export function digestConversation(conversation: HistorySnapshot['conversation']): string {
  if (conversation.length === 0) return '- (nobody has said anything yet)';
  // The list is oldest first, so the negative slice keeps the newest turns: of 13 messages the
  // first is dropped.
  return conversation.slice(-MAX_DIGEST_TURNS).map(digestMessage).join('\n');
}

export function digestMessage({ role, segments }: HistorySnapshot['conversation'][number]): string {
  // Line breaks are flattened because each message is one list item; `turn` and `0` on two lines
  // become `turn 0`.
  const text = oneLine(
    segments
      .flatMap((segment) => (segment.type === 'text' || segment.type === 'thinking' ? [segment.content] : []))
      .join(' '),
  );
  const tools = segments.flatMap((segment) => (segment.type === 'tool_call' ? [segment.tool.name] : []));
  const note = tools.length > 0 ? ` [tools: ${tools.join(', ')}]` : '';
  // A message that only called Read and Grep becomes `(tool activity) [tools: Read, Grep]`; one
  // with neither text nor tools becomes `(no text)`.
  return `- ${role}: ${text || (note ? '(tool activity)' : '(no text)')}${note}`;
}

export function laneSection({ lanes, lanesUnavailable }: HistorySnapshot): string {
  // Must come before the length check, which would pass a failed read off as a run without lanes.
  if (lanesUnavailable) return `\n\n${LANES_UNAVAILABLE}`;
  if (lanes.length === 0) return '';
  return `\n\nSprint task lanes (one line per task):\n${lanes.map(digestLane).join('\n')}`;
}

const LANES_UNAVAILABLE =
  'Sprint task lanes: per-task progress could NOT be read for this run right now. This is an internal read error. Do ' +
  'NOT infer per-task progress from the step timeline: for a sprint it holds all the work on the tasks in one single ' +
  'step. Answer a question about one task by saying that its state is temporarily unavailable, not by guessing.';

export function digestLane(lane: HistorySnapshot['lanes'][number]): string {
  const { ref, taskId, status, currentStepId, attempts, blockedByRefs } = lane;
  // A first attempt goes unmentioned; the count shows from 2 on. A lane without a `ref` goes by
  // its task id.
  return [
    `- ${ref ?? taskId}: ${status}`,
    currentStepId ? ` @ ${currentStepId}` : '',
    attempts >= 2 ? `, attempt ${attempts}` : '',
    blockedByRefs.length > 0 ? ` — blocked on ${blockedByRefs.join(', ')}` : '',
  ].join('');
}

export function digestRunSection({ runDigest }: HistorySnapshot): string {
  const { artifacts = [], entities = [] } = runDigest ?? {};
  // The label is forced onto one line so that it cannot start a heading of its own. The fence
  // outgrows any fence in the text: three backticks inside get four around them.
  const documents = artifacts.map(
    ({ label, atype, markdown }) => `### ${oneLine(label)} (\`${atype}\`)\n\n${fencedMarkdown(markdown)}`,
  );
  const owned = entities.map(({ kind, ref, title, body }) => {
    const text = body.trim() ? `\n\n${fencedMarkdown(body.trim())}` : '';
    return `- **${ref}** (${kind}) — ${oneLine(title)}${text}`;
  });
  return [
    section('## Run deliverables (what this run has actually produced)', documents),
    section('## Run entities (the ideas / epics / tasks this run owns)', owned),
  ].join('');
}

function section(heading: string, blocks: readonly string[]): string {
  // Starts with its own blank line, so callers append it as it is. Without blocks the heading goes
  // too.
  return blocks.length > 0 ? `\n\n${[heading, ...blocks].join('\n\n')}` : '';
}
