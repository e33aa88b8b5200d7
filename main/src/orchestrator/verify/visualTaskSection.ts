/** Reads, from what a task's verifier says, how somebody else is to look at the result. */
import { parseVerificationTaskV1, type VerificationTaskV1 } from '../../../../shared/types/verificationTask';
import { fenceScanner, H2_LINE_RE } from '../../../../shared/utils/markdownSections';
import { errorMessage } from '../../utils/errorMessage';

export type VisualTaskSection =
  | { kind: 'task'; task: VerificationTaskV1 }
  /** Nothing that the task changed can be seen. */
  | { kind: 'not-applicable' }
  | { kind: 'missing' }
  | { kind: 'duplicate' }
  | { kind: 'invalid'; error: string };

export const VISUAL_TASK_HEADING = '## Visual verification task';
const HEADING = /^##\s+visual verification task\s*$/i;
/** Without the heading, the line has to say what it speaks of. */
const NOT_APPLICABLE_ALONE = /^visual verification: not applicable/i;
const NOT_APPLICABLE = /^not applicable/i;

/**
 * Returns a kind for each outcome instead of throwing on malformed JSON. Headings are counted
 * first, then the section is cut out, and a "not applicable" line in it wins even when a json
 * block stands beside it.
 */
export function parseVisualTaskSection(text: string): VisualTaskSection {
  const isFenced = fenceScanner();
  // Fenced lines become empty prose but keep their place, so a heading quoted inside a code block
  // is not counted and the indexes still fit the raw lines.
  const lines = text.split(/\r?\n/).map((line) => ({ line, prose: isFenced(line) ? '' : line }));
  const headings = lines.flatMap(({ prose }, index) => (HEADING.test(prose) ? [index] : []));
  if (headings.length > 1) return { kind: 'duplicate' };
  const [heading] = headings;
  if (heading === undefined) {
    return {
      kind: lines.some(({ prose }) => NOT_APPLICABLE_ALONE.test(prose)) ? 'not-applicable' : 'missing',
    };
  }
  const below = lines.slice(heading + 1);
  const end = below.findIndex(({ prose }) => H2_LINE_RE.test(prose));
  const section = end < 0 ? below : below.slice(0, end);
  if (section.some(({ prose }) => NOT_APPLICABLE.test(prose))) return { kind: 'not-applicable' };
  // The raw lines go on, since the block to be read is itself fenced and is blank in `prose`.
  return readTask(section.map(({ line }) => line).join('\n'));
}

/**
 * The closing fence must repeat the opening run through `\1`: a block opened with four backticks
 * runs past a line of three.
 */
const JSON_BLOCK = /^ {0,3}(`{3,}|~{3,}) *json *\n([^]*?)^ {0,3}\1[`~]* *$/m;

function readTask(section: string): VisualTaskSection {
  const json = JSON_BLOCK.exec(section)?.[2];
  if (json === undefined) return { kind: 'invalid', error: 'the section holds no ```json block' };
  try {
    const parsed = parseVerificationTaskV1(JSON.parse(json));
    return parsed.ok ? { kind: 'task', task: parsed.task } : { kind: 'invalid', error: parsed.error };
  } catch (error) {
    // Malformed JSON ends here, as `JSON.parse` throws.
    return { kind: 'invalid', error: errorMessage(error) };
  }
}
