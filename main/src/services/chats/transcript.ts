/** What was said in a chat, in stretches that are quick to read however long it is. */
import { MessageProjection, planOf, projectOutput } from '../../../../shared/streamParser';
import type { PlanStep, TranscriptEntry, TranscriptPage } from '../../../../shared/types/conversation';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { shortenResults } from '../../../../shared/utils/shortenResults';
import {
  countPanelOutputs,
  findAgentMessages,
  getPanelOutputsBefore,
  getPlanOutputsBefore,
} from '../../database/repositories/outputs';
import {
  findPanelPromptMarkers,
  findTurnStart,
  getPanelPromptMarkersBetween,
  type PromptMarker,
} from '../../database/repositories/promptMarkers';
import { projectStoredOutputs, spokenText, toOutputRecord } from './sessionOutput';

/**
 * Pieces of output, of which a tool call takes two. The first page fills the screen. Each later one is as long as all
 * that was read before it, so that few lead to the beginning.
 */
const [FIRST_PAGE, FULL_PAGE] = [60, 400];
/** Even a turn that goes on for hours is cut here. */
const LONGEST_PAGE = 2000;
/** Pieces that tell of the plan, of which a step takes about four. */
const LONGEST_PLAN = 400;
const FOUND_AT_MOST = 500;

/** The newest page or, with `before`, the one that ends there. */
export function readTranscript(db: DatabaseLike, panelId: string, before?: number): TranscriptPage {
  const count = countPanelOutputs(db, panelId);
  const end = before ?? count;
  const length = Math.min(Math.max(count - end, FIRST_PAGE), FULL_PAGE);
  const start = pageStart(findTurnStart(db, panelId, end - length), end);
  const outputs = getPanelOutputsBefore(db, panelId, count - end, end - start);
  const prompts = getPanelPromptMarkersBetween(db, panelId, start, before ?? Infinity);

  const projection = new MessageProjection(panelId);
  const entries: TranscriptEntry[] = [];
  const addPrompts = (position: number) => {
    while (prompts[0] && prompts[0].output_index <= position) entries.push(toEntry(prompts.shift()!));
  };
  for (const [index, output] of outputs.entries()) {
    const position = start + index;
    addPrompts(position);
    const message = projectOutput(projection, toOutputRecord(output));
    // The user's turns are stored when they are sent. Some agents then say them again.
    if (message && message.role !== 'user') entries.push({ ...message, id: `output-${position}`, position });
  }
  addPrompts(Infinity);
  const unfinished = projection.unfinished();
  shortenResults(entries, unfinished);
  return {
    entries,
    unfinished,
    earlierPlan: start > 0 ? planBefore(db, panelId, outputs[0]?.id) : [],
    before: start > 0 ? start : null,
    end,
  };
}

function planBefore(db: DatabaseLike, panelId: string, outputId = Infinity): PlanStep[] {
  const outputs = getPlanOutputsBefore(db, panelId, outputId, LONGEST_PLAN).map(toOutputRecord);
  return planOf(projectStoredOutputs(panelId, outputs));
}

/** Where texts of the user or the agent hold these words, oldest first. */
export function findInTranscript(db: DatabaseLike, panelId: string, words: string): number[] {
  const wanted = words.toLowerCase();
  const said = findAgentMessages(db, panelId, words, FOUND_AT_MOST)
    .filter(({ data }) => spokenText(parsedJson(data))?.text.toLowerCase().includes(wanted))
    .map(({ position }) => position);
  const asked = findPanelPromptMarkers(db, panelId, words).map(({ output_index }) => output_index);
  return [...said, ...asked].sort((first, second) => first - second);
}

/** Answers the words with what stands around them where they were last said, if they were. */
export function findLatestMention(db: DatabaseLike, panelId: string, words: string): string | undefined {
  const said = findAgentMessages(db, panelId, words, LOOKED_AT_FOR_MENTION)
    .map(({ position, data }) => ({ position, text: spokenText(parsedJson(data))?.text ?? '' }))
    .find(({ text }) => excerptAround(text, words));
  const asked = findPanelPromptMarkers(db, panelId, words).at(-1);
  const isAskedLater = asked && asked.output_index > (said?.position ?? -1);
  return excerptAround(isAskedLater ? asked.prompt_text : (said?.text ?? ''), words);
}

/** Some messages hold the words only in what they hand to a tool. */
const LOOKED_AT_FOR_MENTION = 20;
const EXCERPT_BEFORE = 20;
const EXCERPT_AFTER = 80;

function excerptAround(text: string, words: string): string | undefined {
  const at = text.toLowerCase().indexOf(words.toLowerCase());
  if (at < 0) return undefined;
  const start = at > EXCERPT_BEFORE ? text.lastIndexOf(' ', at - EXCERPT_BEFORE) + 1 : 0;
  const end = at + words.length + EXCERPT_AFTER;
  const excerpt = text.slice(start, end).replace(/\s+/g, ' ').trim();
  return `${start > 0 ? '…' : ''}${excerpt}${end < text.length ? '…' : ''}`;
}

function pageStart(turnStart: number | null, end: number): number {
  return Math.max(turnStart ?? 0, end - LONGEST_PAGE, 0);
}

function toEntry({ id, prompt_text, output_index, timestamp }: PromptMarker): TranscriptEntry {
  return {
    id: `prompt-${id}`,
    role: 'user',
    timestamp: new Date(timestamp).toISOString(),
    segments: [{ type: 'text', content: prompt_text }],
    position: output_index,
  };
}
