/*
 * Turns the model's raw reply into checked, trimmed fields. Code fences are stripped, the JSON is
 * parsed, and then the texts are checked before the verdict is read. A fault in the texts throws,
 * which fails the whole summary, while an unusable state or question becomes null.
 */
import {
  parseTriageState,
  parseWaitingOn,
  type SessionTriageState,
} from '../../../../shared/types/sessionSummary';
import { isRecord } from '../../../../shared/utils/isRecord';
import { errorMessage } from '../../utils/errorMessage';
import { SITTINGS_PER_SUMMARY } from './segments';

export const SUMMARY_FIELD_MAX_CHARS = 400;
/**
 * Tied to the number of sittings in one prompt, so that a sentence for each always fits.
 */
export const HISTORY_SENTENCE_CAP = SITTINGS_PER_SUMMARY;

export interface SummaryResponse {
  summary: string;
  /** One for each sitting, oldest first. */
  historySentences: string[];
  state: SessionTriageState | null;
  /**
   * Null unless the state is "needs_input".
   */
  waitingOn: string | null;
}

/** Strict about the texts, which are the point. A verdict that makes no sense only leaves the session without one. */
export function parseSummaryResponse(rawText: string): SummaryResponse {
  const reply = parseReply(rawText);
  // Valid JSON can still be an array or null, and both end here.
  if (!isRecord(reply)) throw new Error('session summary response is not a JSON object');
  const { summary, history_sentences: sentences } = reply;
  if (!isFilled(summary)) {
    throw new Error('session summary response is missing a non-empty "summary" string');
  }
  if (!Array.isArray(sentences) || sentences.length < 1 || sentences.length > HISTORY_SENTENCE_CAP) {
    throw new Error(
      `session summary response "history_sentences" must be an array of 1..${HISTORY_SENTENCE_CAP} items`,
    );
  }
  // One blank sentence refuses the whole reply; the index in the message tells which.
  const historySentences = sentences.map((sentence, i) => {
    if (isFilled(sentence)) return clampField(sentence);
    throw new Error(`session summary response "history_sentences[${i}]" must be a non-empty string`);
  });
  const state = parseTriageState(reply['state']);
  const waitingOn = state === 'needs_input' ? parseWaitingOn(reply['waiting_on']) : null;
  return { summary: clampField(summary), historySentences, state, waitingOn };
}

function parseReply(rawText: string): unknown {
  try {
    return JSON.parse(stripCodeFences(rawText));
  } catch (error) {
    throw new Error(`session summary response is not valid JSON: ${errorMessage(error)}`, { cause: error });
  }
}

function stripCodeFences(text: string): string {
  // Matches only when the fence encloses the entire reply. With other words around it, the text
  // goes to the parser unchanged and is refused there.
  return /^\s*```\w*\n([^]*?)\n?```\s*$/.exec(text)?.[1] ?? text;
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

function clampField(text: string): string {
  const trimmed = text.trim();
  if (trimmed.length <= SUMMARY_FIELD_MAX_CHARS) return trimmed;
  // One character is left free for the ellipsis: 399 and 1 make 400.
  return `${trimmed.slice(0, SUMMARY_FIELD_MAX_CHARS - 1).trimEnd()}…`;
}
