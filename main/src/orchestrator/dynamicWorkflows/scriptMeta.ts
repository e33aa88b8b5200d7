import type { DynamicWorkflowPhase } from '../../../../shared/types/dynamicWorkflows';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';

export interface WorkflowScriptMeta {
  name: string | null;
  description?: string;
  phases: DynamicWorkflowPhase[];
}

/**
 * What a workflow's script says about itself, in `export const meta = {…}`. Null where that is missing or not yet
 * written to its end. The script comes from an agent, so nothing of it is run.
 */
export function parseScriptMeta(source: string): WorkflowScriptMeta | null {
  const declaration = /\bexport\s+const\s+meta\s*=\s*(?=\{)/.exec(source);
  const json = declaration && literalToJson(source, declaration.index + declaration[0].length);
  const meta = parsedJson(json);
  if (!isRecord(meta)) return null;
  return withoutAbsent({
    name: textOf(meta['name']) ?? null,
    description: textOf(meta['description']),
    phases: Array.isArray(meta['phases']) ? meta['phases'].flatMap(toPhase) : [],
  });
}

function toPhase(phase: unknown): DynamicWorkflowPhase[] {
  const title = isRecord(phase) ? textOf(phase['title']) : undefined;
  return isRecord(phase) && title !== undefined
    ? [withoutAbsent({ title, detail: textOf(phase['detail']) })]
    : [];
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/** Blanks and comments, then texts, then numbers, names and keywords, then punctuation. */
const TOKEN =
  /(?:\s|\/\/.*|\/\*[^]*?\*\/)+|('(?:[^'\\\n]|\\[^])*'|"(?:[^"\\\n]|\\[^])*"|`(?:[^`\\$]|\\[^]|\$(?!\{))*`)|([\w$.+-]+)|([{}[\]:,])/y;

/** Claude Code allows only plain values here, which differ from JSON in quotes, commas and comments. */
function literalToJson(source: string, start: number): string | null {
  const json: string[] = [];
  let depth = 0;
  TOKEN.lastIndex = start;
  for (let token = TOKEN.exec(source); token; token = TOKEN.exec(source)) {
    const [, text, word, sign] = token;
    if (text) json.push(JSON.stringify(unescaped(text.slice(1, -1))));
    if (word) json.push(isJsonValue(word) ? word : JSON.stringify(word));
    if (!sign) continue;
    if ('}]'.includes(sign) && json.at(-1) === ',') json.pop();
    json.push(sign);
    if ('{['.includes(sign)) depth += 1;
    if ('}]'.includes(sign)) depth -= 1;
    if (depth === 0) return json.join('');
  }
  return null;
}

function isJsonValue(word: string): boolean {
  return parsedJson(word) !== undefined;
}

const ESCAPED: Record<string, string> = {
  n: '\n',
  r: '\r',
  t: '\t',
  b: '\b',
  f: '\f',
  v: '\v',
  0: '\0',
  '\n': '',
};

function unescaped(text: string): string {
  return text.replace(
    /\\(?:u\{([\da-f]+)\}|u([\da-f]{4})|x([\da-f]{2})|([^]))/gi,
    (_, codePoint?: string, unit?: string, byte?: string, character = '') => {
      const code = codePoint ?? unit ?? byte;
      return code ? String.fromCodePoint(Number.parseInt(code, 16)) : (ESCAPED[character] ?? character);
    },
  );
}
