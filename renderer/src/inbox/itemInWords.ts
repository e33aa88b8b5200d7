import {
  AGENT_SOURCE_PREFIX,
  type FindingLocation,
  parseGateResolution,
  type ReviewItem,
  type ReviewItemPayload,
} from '../../../shared/types/reviews';
import { isRecord } from '../../../shared/utils/isRecord';
import type { MarkKind } from '../components/basics/Mark';
import type { AskOrigin } from './asks/origin';
import { toolCallInWords } from './asks/toolCall';

export function titleOf({ kind, title, payload }: ReviewItem): string {
  if (kind === 'permission' && typeof payload?.toolName === 'string')
    return toolCallInWords(payload.toolName, isRecord(payload.toolInput) ? payload.toolInput : {}).question;
  // Gates of a workflow's steps are stored under their kind.
  return title.replace(/^Human gate: /, '');
}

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
  return [location ? fileName(location) : title, finderOf(item, asker)].join(' · ');
}

const firstLineOf = (body: string | null): string => /[^\s#*>-].*/.exec(body ?? '')?.[0] ?? '';

/** Who noticed it: "code review". */
export function finderOf({ source }: ReviewItem, asker: string): string {
  const name = source?.replace(AGENT_SOURCE_PREFIX, '').split(':')[0] ?? '';
  return !name || name === 'chat' ? asker : name.replace(/[-_]/g, ' ');
}

export function locationsOf(payload: ReviewItemPayload | null): FindingLocation[] {
  const listed = Array.isArray(payload?.locations) ? payload.locations : [];
  return listed.filter((location) => isRecord(location) && typeof location.path === 'string');
}

const fileName = ({ path }: FindingLocation): string => path.split(/[\\/]/).pop() ?? path;

const OUTCOMES: readonly [beginning: RegExp, words: string][] = [
  [/^fixed:/, 'Fixed'],
  [/^triaged:/, 'Needs nothing more'],
  [/^promoted:.*/s, 'In the backlog'],
  [/^(idea|design)-verdicts:.*/s, 'Judged one by one'],
  [/^approved$/, 'Allowed'],
  [/^rejected$/, 'Denied'],
  [/^(run_terminated|invocation_terminated|disconnected)$/, 'The agent has ended'],
  [/^answered$/, 'Answered'],
];

const VERDICTS = { approve: 'Approved', revise: 'Sent back', reject: 'Rejected' } as const;

/** What became of it. */
export function outcomeInWords({ status, resolution, resolved_by }: ReviewItem): string {
  const by = resolved_by === 'user' || !resolved_by ? '' : ' by an agent';
  const text = resolution?.trim() ?? '';
  const gate = parseGateResolution(text);
  if (gate) return withNote(VERDICTS[gate.verdict], gate.note);
  const known = OUTCOMES.find(([beginning]) => beginning.test(text));
  if (known) return withNote(known[1] + by, text.replace(known[0], '').trim());
  return text || (status === 'dismissed' ? 'Set aside' : 'Done') + by;
}

const withNote = (outcome: string, note = ''): string => (note ? `${outcome}: ${note}` : outcome);
