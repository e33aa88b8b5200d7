import {
  AGENT_SOURCE_PREFIX,
  type FindingLocation,
  HUMAN_GATE_SOURCE_PREFIX,
  parseGateResolution,
  type ReviewItem,
  type ReviewItemPayload,
  SYSTEMIC_PAUSE_SOURCE_PREFIX,
} from '../../../shared/types/reviews';
import { isRecord } from '../../../shared/utils/isRecord';
import type { MarkKind } from '../components/basics/Mark';
import { nameInPath, withoutMarkdown } from '../components/words';
import type { AskOrigin } from './asks/origin';
import { type ToolCallInWords, toolCallInWords } from './asks/toolCall';

/** The tool call that an item is about, whether it still waits or not. */
export function toolCallOf({ kind, payload }: ReviewItem): ToolCallInWords | undefined {
  const { toolName, toolInput } = payload ?? {};
  if (kind !== 'permission' || typeof toolName !== 'string') return undefined;
  return toolCallInWords(toolName, isRecord(toolInput) ? toolInput : {});
}

/** A step has failed, and the run waits to hear how it goes on. */
export const isAboutFailure = ({ payload }: ReviewItem): boolean => payload?.isAboutFailure === true;

export function titleOf(item: ReviewItem): string {
  // Gates of a workflow's steps are stored under their kind.
  const title = toolCallOf(item)?.question ?? withoutMarkdown(item.title.replace(/^Human gate: /, ''));
  return isAboutFailure(item) ? `${title} has failed` : title;
}

/** What it says. Where that speaks of the answers, they have the names of the buttons below it. */
export function textOf(item: ReviewItem): string {
  const { body, source } = item;
  const text = body ?? '';
  if (source?.startsWith(SYSTEMIC_PAUSE_SOURCE_PREFIX)) return text.replace(/\n+\*\*Retry now\*\*.*$/m, '');
  if (!source?.startsWith(HUMAN_GATE_SOURCE_PREFIX)) return text;
  if (isAboutFailure(item)) {
    const withoutAnswers = text.replace(/^- \*\*(Approve|Revise|Reject)\*\* — .*\n?/gm, '');
    return withAdvice(withoutAnswers, RECOMMENDED_AFTER_FAILURE);
  }
  return withAdvice(text, RECOMMENDED)
    .replace('the Adversarial review tab', 'the Critique tab')
    .replace('**Your two choices:**', '**What you can answer:**')
    .replace(/^- \*\*Revise\*\* —/m, '- **Ask for changes** —')
    .replace(/^- \*\*Approve\*\* — continue\..*$/m, (approve) => [approve, ...MORE_AT_DESIGNS].join('\n'));
}

/** What is recommended is said in full below that. */
const withAdvice = (text: string, names: Record<string, string>): string =>
  text.replace(
    /^#+ Supervisor recommendation\s+Recommended: (\S+) — .*$/m,
    (_, choice: string) => `**The monitor recommends: ${names[choice] ?? choice}.**`,
  );

/** By the names of the buttons, where they have others. */
const RECOMMENDED: Record<string, string> = { revise: 'ask for changes', continue: 'approve' };

const RECOMMENDED_AFTER_FAILURE: Record<string, string> = {
  approve: 'go on without it',
  reject: 'end the run',
};

const MORE_AT_DESIGNS = [
  '- **Reject** — stop the run here.',
  '- **Approve, leave the findings out** — continue, and log none of the findings.',
];

export function markOf({ kind, status, blocking }: ReviewItem): { mark: MarkKind; label: string } {
  if (status === 'dismissed') return { mark: 'idle', label: 'Set aside' };
  if (status === 'resolved') return { mark: 'done', label: 'Answered' };
  if (blocking) return { mark: 'ask', label: 'Needs you' };
  if (kind === 'finding') return { mark: 'block', label: 'Finding' };
  if (kind === 'human_task') return { mark: 'wait', label: 'Waits for you' };
  return { mark: 'done', label: 'For your information' };
}

/** Whose it is, below the title. */
export function aboutOf(item: ReviewItem, { title, asker }: AskOrigin): string {
  if (item.status !== 'pending') return outcomeInWords(item);
  if (item.kind !== 'finding') return item.run_id ? `${title} · ${asker}` : firstLineOf(item.body);
  const [location] = locationsOf(item.payload);
  return [location ? nameInPath(location.path) : title, finderOf(item, asker)].join(' · ');
}

const firstLineOf = (body: string | null): string => /\S.*/.exec(withoutMarkdown(body ?? ''))?.[0] ?? '';

/** Who noticed it: "code review". */
export function finderOf({ source }: ReviewItem, asker: string): string {
  const name = source?.replace(AGENT_SOURCE_PREFIX, '').split(':')[0] ?? '';
  return !name || name === 'chat' ? asker : (FINDERS[name] ?? name.replace(/[-_]/g, ' '));
}

/** Where an item is marked with what became of it, or with what it is about. */
const FINDERS: Partial<Record<string, string>> = {
  'accepted-risk': 'adversarial review',
  'set-aside': 'adversarial review',
  'verification-posture': 'Halvoran',
  'verification-skipped': 'Halvoran',
  'build-break-group': 'Halvoran',
};

export function locationsOf(payload: ReviewItemPayload | null): FindingLocation[] {
  const listed = Array.isArray(payload?.locations) ? payload.locations : [];
  return listed.filter((location) => isRecord(location) && typeof location.path === 'string');
}

const OUTCOMES: readonly [beginning: RegExp, words: string][] = [
  [/^fixed:/, 'Fixed'],
  [/^triaged:/, 'Needs nothing more'],
  [/^promoted:.*/s, 'In the backlog'],
  [/^(idea|design)-verdicts:.*/s, 'Judged one by one'],
  [/^approved$/, 'Allowed'],
  [/^rejected$/, 'Denied'],
  [/^answered:?/, 'Answered'],
  // What the system writes when nobody waits any longer.
  [/^[a-z]+([_-][a-z]+)+$/, 'Nobody waits for it any more'],
];

const VERDICTS = { approve: 'Approved', revise: 'Sent back', reject: 'Rejected' } as const;
const VERDICTS_AFTER_FAILURE = { approve: 'Left out', revise: 'Tried again', reject: 'Run ended' } as const;

/** What became of it. */
export function outcomeInWords(item: ReviewItem): string {
  const { status, resolution, resolved_by } = item;
  const text = resolution?.trim() ?? '';
  const gate = parseGateResolution(text);
  const verdicts = isAboutFailure(item) ? VERDICTS_AFTER_FAILURE : VERDICTS;
  if (gate) return withNote(verdicts[gate.verdict], gate.note);
  const [beginning, words] = OUTCOMES.find(([known]) => known.test(text)) ?? [];
  if (!beginning || !words) return text || (status === 'dismissed' ? 'Set aside' : 'Done');
  const isByAgent = resolved_by?.startsWith(AGENT_SOURCE_PREFIX);
  return withNote(isByAgent ? `${words} by an agent` : words, text.replace(beginning, '').trim());
}

const withNote = (outcome: string, note = ''): string => (note ? `${outcome}: ${note}` : outcome);
