import { withoutColours } from './withoutColours';

export interface LogLine {
  /** Grows, also when the oldest lines go. */
  id: number;
  /** ISO-8601. */
  at: string;
  text: string;
  isProblem: boolean;
}

const KEPT_LINES = 10_000;
const PROBLEM = /\b(?:error|fail(?:ed|ure)?|exception|warn(?:ing)?|panic)\b/i;

/** The lines with some more output in them. A piece may end in the middle of a line, which the next one goes on with. */
export function withOutput(lines: readonly LogLine[], content: string, at: string): LogLine[] {
  const [first = '', ...rest] = withoutColours(content).replaceAll('\r\n', '\n').split('\n');
  const open = lines.at(-1) ?? { id: 0, at, text: '' };
  const added = [
    lineOf(open.id, open.text ? open.at : at, open.text + first),
    ...rest.map((text, index) => lineOf(open.id + index + 1, at, text)),
  ];
  return [...lines.slice(0, -1), ...added].slice(-KEPT_LINES);
}

const lineOf = (id: number, at: string, text: string): LogLine => ({
  id,
  at,
  text,
  isProblem: PROBLEM.test(text),
});
