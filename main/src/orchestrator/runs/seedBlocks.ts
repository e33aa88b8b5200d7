/** The ideas and findings with which a run was started, as its agents read them. */
import { oneLine } from '../../../../shared/utils/foreignText';
import { errorMessage } from '../../utils/errorMessage';
import type { SeedFinding } from '../inbox/findings';
import { paragraphs, type SeedItem } from './seedTasksBlock';

/** Undefined for whatever is no list of ids. `onCorrupt` hears why a text is no JSON at all. */
export function parseSeedIds(
  stored: string | null | undefined,
  onCorrupt: (reason: string) => void,
): string[] | undefined {
  // Null, undefined and an empty text mean that nothing was stored, so `onCorrupt` is not called.
  if (!stored) return undefined;
  let parsed: unknown;
  try {
    parsed = JSON.parse(stored);
  } catch (error) {
    // `parsed` stays undefined after this, so the array check below turns corrupt text into
    // undefined as well.
    onCorrupt(errorMessage(error));
  }
  // Valid JSON of another shape becomes an empty list without a report. `["a", "", 3, "a"]` gives
  // `["a", "a"]`: order and duplicates are kept.
  const ids = Array.isArray(parsed) ? parsed.filter((id) => typeof id === 'string' && id !== '') : [];
  return ids.length > 0 ? ids : undefined;
}

/** Null when there is no idea. */
export function renderIdeasBlock(ideas: readonly { id: string; idea: SeedItem }[]): string | null {
  const [first, ...others] = ideas;
  if (!first) return null;
  // A lone idea gets a heading; from two on, each is wrapped in an element that shows where it
  // ends.
  if (others.length === 0) return paragraphs('# Selected idea', renderSingleIdeaBlock(first.id, first.idea));
  const elements = ideas.map(({ id, idea }, index) => {
    const ref = idea.ref?.trim();
    const attributes = `index="${index + 1}" id="${id}"${ref ? ` ref="${ref}"` : ''}`;
    return `<idea ${attributes}>\n${renderSingleIdeaBlock(id, idea)}\n</idea>`;
  });
  return ['<ideas>', ...elements, '</ideas>'].join('\n');
}

export function renderSingleIdeaBlock(ideaId: string, idea: SeedItem): string {
  const ref = idea.ref?.trim();
  // A blank ref counts as none, so the handle then names the id alone.
  const handle = ref ? `ref \`${ref}\`, id \`${ideaId}\`` : `id \`${ideaId}\``;
  const title = idea.title?.trim();
  // Filtering comes before the length check below, so that images with blank paths alone do not
  // leave a heading over an empty list.
  const images = (idea.attachments ?? []).filter(({ path }) => path.trim());
  return paragraphs(
    `> This idea already exists (${handle}). Fold the spec INTO this idea via halvoran_update_task(task_id="${ideaId}", …) — do NOT create a new idea row for it.`,
    title && `## ${title}`,
    idea.summary,
    idea.body,
    images.length > 0
      ? [
          '### Attached images',
          'The user attached these images — read them with the Read tool:',
          ...images.map(({ name, path }) => `- ${oneLine(name) || 'image'}: ${path.trim()}`),
        ].join('\n')
      : null,
  );
}

/** For below the heading "# Selected findings". */
export function renderSelectedFindings(findings: readonly SeedFinding[]): string {
  // No findings give an empty text here, not null as in `renderIdeasBlock`.
  return paragraphs(...findings.map(renderFinding));
}

function renderFinding({ title, body, suggestedFix, locations, ...finding }: SeedFinding): string {
  const { severity, priority, source, proposedTarget } = finding;
  const facts = [
    severity && `Severity: ${severity}`,
    priority && `Priority: ${priority}`,
    source && `Source: ${source}`,
    proposedTarget && `Target: ${proposedTarget}`,
  ].filter(Boolean);
  const places = (locations ?? []).map(({ path, line }) => (line === undefined ? path : `${path}:${line}`));
  return paragraphs(
    `## ${title}`,
    facts.join(' · '),
    body,
    suggestedFix && `Suggested fix: ${suggestedFix.trim()}`,
    places.join('\n'),
  );
}
