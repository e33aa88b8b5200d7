/**
 * One "## " section that is written into a longer text again and again, such as the supervisor's advice on a
 * gate. The first section of a heading counts and ends at the next heading of level one or two, since the text
 * around it belongs to others.
 */
import { fenceScanner } from './markdownSections';

/** Replaces the section where it stands, and removes further ones of the same heading. */
export function upsertMarkdownSection(body: string | null, heading: string, markdown: string): string {
  const section = `## ${heading.trim()}\n\n${markdown.trim()}\n`;
  const lines = (body ?? '').split('\n');
  const [first, ...others] = findSections(lines, heading);
  if (!first) {
    const rest = lines.join('\n').trimEnd();
    return rest ? `${rest}\n\n${section}` : section;
  }
  for (const { start, end } of others.reverse()) lines.splice(start, end - start);
  lines.splice(first.start, first.end - first.start, ...section.split('\n'));
  return `${lines.join('\n').trimEnd()}\n`;
}

/** What stands below the heading, an empty text included; null without such a section. */
export function readMarkdownSection(body: string | null, heading: string): string | null {
  const lines = typeof body === 'string' ? body.split('\n') : [];
  const [section] = findSections(lines, heading);
  if (!section) return null;
  const content = lines.slice(section.start + 1, section.end);
  return content
    .join('\n')
    .replace(/^(?:[^\S\n]*\n)+/, '')
    .trimEnd();
}

/** By line numbers; `end` is the first line after the section. */
interface Section {
  start: number;
  end: number;
}

function findSections(lines: string[], heading: string): Section[] {
  const headings = indexHeadings(lines);
  return headings.flatMap(({ line, level, text }, position) =>
    level === 2 && text === heading.trim()
      ? [{ start: line, end: headings[position + 1]?.line ?? lines.length }]
      : [],
  );
}

const HEADING = /^ {0,3}(#{1,2})(?:\s(.*))?$/;

function indexHeadings(lines: string[]): { line: number; level: number; text: string }[] {
  const isFenced = fenceScanner();
  return lines.flatMap((text, line) => {
    const [, hashes, title = ''] = (!isFenced(text) && HEADING.exec(text.trimEnd())) || [];
    // A heading may end in hashes too.
    return hashes ? [{ line, level: hashes.length, text: title.replace(/(?<=^|\s)#+$/, '').trim() }] : [];
  });
}
