/**
 * Reads the critique that a reviewing agent writes of a design: "AR-n" entries that must be mended, others that
 * are advice, and what became of the entries of the round before. An agent wrote it, so nothing here throws, and
 * whatever cannot be read is missed alone.
 */
import { fenceScanner } from '../../../shared/utils/markdownSections';

export const ADVERSARIAL_SEVERITIES = ['blocker', 'major', 'minor', 'advisory'] as const;
export type AdversarialSeverity = (typeof ADVERSARIAL_SEVERITIES)[number];

/** For an entry that does not say how bad it is. */
const FALLBACK_SEVERITY: AdversarialSeverity = 'major';

/** What became of an earlier entry, in the words that the reviewer is taught. */
export const ADVERSARIAL_PRIOR_STATUSES = [
  'resolved',
  'partly-resolved',
  'still-open',
  'superseded',
  'set-aside',
] as const;
export type AdversarialPriorStatus = (typeof ADVERSARIAL_PRIOR_STATUSES)[number];

export interface AdversarialReviewEntry {
  /** Stays the same through all rounds. */
  id: string;
  title: string;
  severity: AdversarialSeverity;
  area?: string;
  what?: string;
  why?: string;
  fix?: string;
}

export interface AdversarialPriorEntry {
  id: string;
  status: AdversarialPriorStatus;
  previousSeverity?: AdversarialSeverity;
  /** The entry that took its place. */
  ref?: string;
  note?: string;
}

export interface AdversarialReviewDoc {
  blocking: AdversarialReviewEntry[];
  findings: AdversarialReviewEntry[];
  prior: AdversarialPriorEntry[];
}

const ID = String.raw`ar[-\s]+(\d+)`;
const HEADING = /^\s*#+\s+(.*)$/;
const ENTRY_HEADING = new RegExp(String.raw`^${ID}\b\s*[-\u2013\u2014]*\s*(.*)$`, 'i');

export function parseAdversarialReviewDoc(markdown: string | null | undefined): AdversarialReviewDoc {
  const doc: AdversarialReviewDoc = { blocking: [], findings: [], prior: [] };
  const isFenced = fenceScanner();
  let section: keyof AdversarialReviewDoc | undefined;
  let entry: AdversarialReviewEntry | undefined;
  for (const line of (markdown ?? '').split(/\r?\n/)) {
    if (isFenced(line)) continue;
    const heading = HEADING.exec(line)?.[1]?.trim();
    if (heading === undefined) {
      if (entry) readFields(line, entry);
      else if (section === 'prior') doc.prior.push(...parsePriorLine(line));
      continue;
    }
    const [, number, title] = ENTRY_HEADING.exec(heading) ?? [];
    entry = undefined;
    if (number === undefined) {
      section = classifySection(heading) ?? section;
    } else if (section === 'blocking' || section === 'findings') {
      entry = { id: toId(number), title: title?.trim() || toId(number), severity: FALLBACK_SEVERITY };
      doc[section].push(entry);
    }
  }
  return doc;
}

const EVERY_ID = new RegExp(String.raw`\b${ID}\b`, 'gi');

/** The highest number that is spent, wherever the text names it; 0 for none. */
export function maxAdversarialId(markdown: string | null | undefined): number {
  return Math.max(0, ...Array.from((markdown ?? '').matchAll(EVERY_ID), ([, number]) => Number(number)));
}

/** The one spelling by which entries are compared. A text that is no id stays as it is. */
export function normalizeAdversarialId(text: string): string {
  const number = new RegExp(`^${ID}$`, 'i').exec(text.trim())?.[1];
  return number === undefined ? text.trim() : toId(number);
}

function toId(number: string): string {
  return `AR-${Number(number)}`;
}

function classifySection(heading: string): keyof AdversarialReviewDoc | undefined {
  const text = heading.toLowerCase();
  if (text.startsWith('blocking')) return 'blocking';
  if (text.startsWith('finding')) return 'findings';
  return text.startsWith('prior entr') ? 'prior' : undefined;
}

/** A bold word is a field's name when a colon goes with it. */
const FIELD_NAME = /\*\*\s*([a-z]+)[^*:]*(?::\s*\*\*|\*\*\s*:)/gi;

function readFields(line: string, entry: AdversarialReviewEntry): void {
  const names = [...line.matchAll(FIELD_NAME)];
  for (const [position, match] of names.entries()) {
    const value = line.slice(match.index + match[0].length, names[position + 1]?.index).trim();
    const name = match[1]?.toLowerCase();
    if (!value) continue;
    if (name === 'severity') entry.severity = severityIn(value) ?? entry.severity;
    if (name === 'area' || name === 'what' || name === 'why' || name === 'fix') entry[name] = value;
  }
}

function severityIn(text: string): AdversarialSeverity | undefined {
  const named = text.trim().toLowerCase();
  return ADVERSARIAL_SEVERITIES.find((severity) => named.startsWith(severity));
}

const PRIOR_LINE = new RegExp(
  String.raw`^\s*(?:[-*+]\s+)?${ID}\s*(?:\(([^)]*)\))?\s*[-\u2013\u2014]+\s*(.*)$`,
  'i',
);
const REPLACED_BY = new RegExp(String.raw`^\s*(?:by|in|into|with)?\s*\b${ID}\b`, 'i');

/** Strict about the status alone: the lines are counted to tell whether the rounds get anywhere. */
function parsePriorLine(line: string): AdversarialPriorEntry[] {
  const [, number, severity, told] = PRIOR_LINE.exec(line) ?? [];
  const status = ADVERSARIAL_PRIOR_STATUSES.find((word) => statusAtStart(word).test(told ?? ''));
  if (number === undefined || told === undefined || !status) return [];
  const rest = told.replace(statusAtStart(status), '');
  const ref = REPLACED_BY.exec(rest);
  const note = rest
    .slice(ref?.[0].length ?? 0)
    .replace(/^\s*[-\u2013\u2014:]?\s*/, '')
    .trim();
  const previousSeverity = severityIn(severity ?? '');
  return [
    {
      id: toId(number),
      status,
      ...(previousSeverity && { previousSeverity }),
      ...(ref?.[1] !== undefined && { ref: toId(ref[1]) }),
      ...(note && { note }),
    },
  ];
}

function statusAtStart(status: AdversarialPriorStatus): RegExp {
  return new RegExp(String.raw`^\**${status.replace('-', String.raw`[-\s]`)}\b\**`, 'i');
}
