/**
 * Sections of the markdown that agents write, by their level-two headings ("## Architecture design").
 *
 * Where a heading stands twice, the last section counts: a revision may have appended a fresh one instead
 * of replacing the old.
 */

export const IDEA_SPEC_SECTION_HEADING = 'Idea spec';
export const ARCH_DESIGN_SECTION_HEADING = 'Architecture design';
export const DESIGN_SPEC_SECTION_HEADING = 'Design spec';

/** Ends the section before it. */
export const H2_LINE_RE = /^##(\s|$)/;

/** The line that begins the architecture of an idea. */
export const ARCH_DESIGN_LINE_RE = headingLine(ARCH_DESIGN_SECTION_HEADING);

const IDEA_SPEC_LINE = headingLine(IDEA_SPEC_SECTION_HEADING);
const DESIGN_SPEC_LINE = headingLine(DESIGN_SPEC_SECTION_HEADING);

export function extractIdeaSpecSection(body: string | null | undefined): string | null {
  return extractSection(body, IDEA_SPEC_LINE);
}

export function extractArchDesignSection(body: string | null | undefined): string | null {
  return extractSection(body, ARCH_DESIGN_LINE_RE);
}

export function extractDesignSpecSection(body: string | null | undefined): string | null {
  return extractSection(body, DESIGN_SPEC_LINE);
}

/** `section` begins with its own heading line. A body without the section gets it at the end. */
export function replaceArchDesignSection(body: string, section: string): string {
  return replaceSection(body, ARCH_DESIGN_LINE_RE, section);
}

/** `section` begins with its own heading line. A body without the section gets it at the end. */
export function replaceDesignSpecSection(body: string, section: string): string {
  return replaceSection(body, DESIGN_SPEC_LINE, section);
}

/** What stands below the heading, or null when there is nothing. */
export function extractSection(body: string | null | undefined, headingLineRe: RegExp): string | null {
  const section = body ? findSection(body, headingLineRe) : null;
  if (!body || !section) return null;
  return body.slice(section.content, section.end).replaceAll('\r\n', '\n').trim() || null;
}

/**
 * Tells of each line in turn whether it belongs to a fenced code block, where nothing is a heading. Every
 * document needs a scanner of its own.
 */
export function fenceScanner(): (line: string) => boolean {
  let opener: string | null = null;
  return (line) => {
    const wasOpen = opener !== null;
    opener = openerAfter(opener, line);
    return wasOpen || opener !== null;
  };
}

/** What opened the code block that the text leaves open, or null. */
export function openFenceOf(text: string): string | null {
  let opener: string | null = null;
  for (const line of linesOf(text)) opener = openerAfter(opener, line.text);
  return opener;
}

function openerAfter(opener: string | null, line: string): string | null {
  const [, marker, info] = /^ {0,3}(`{3,}|~{3,})(.*)$/s.exec(line) ?? [];
  if (marker === undefined || info === undefined) return opener;
  if (opener !== null) return marker.startsWith(opener) && info.trim() === '' ? null : opener;
  // Backticks on both sides are inline code. As an opener they would swallow the rest of the document.
  return marker.startsWith('`') && info.includes('`') ? null : marker;
}

function headingLine(title: string): RegExp {
  return new RegExp(`^##\\s+${title}\\s*$`, 'i');
}

function replaceSection(body: string, headingLineRe: RegExp, section: string): string {
  const old = findSection(body, headingLineRe);
  if (!old) return body.trim() ? `${withClosedFence(body.trimEnd())}\n\n${section}` : section;
  const before = body.slice(0, old.heading);
  const after = body.slice(old.end);
  return after ? `${before}${withClosedFence(section.trimEnd())}\n\n${after}` : before + section;
}

/** Whatever comes after an open code block would be part of it. */
function withClosedFence(text: string): string {
  const opener = openFenceOf(text);
  return opener === null ? text : `${text}\n${opener}`;
}

/** Where in the text the heading line, the content below it and whatever follows begin. */
interface SectionPlace {
  heading: number;
  content: number;
  end: number;
}

function findSection(body: string, headingLineRe: RegExp): SectionPlace | null {
  const isFenced = fenceScanner();
  let section: SectionPlace | null = null;
  for (const line of linesOf(body)) {
    if (isFenced(line.text)) continue;
    if (headingLineRe.test(line.text)) {
      section = { heading: line.start, content: line.next, end: body.length };
    } else if (section?.end === body.length && H2_LINE_RE.test(line.text)) {
      section.end = line.start;
    }
  }
  return section;
}

function* linesOf(body: string): Generator<{ text: string; start: number; next: number }> {
  let start = 0;
  for (const lineBreak of body.matchAll(/\r?\n/g)) {
    const next = lineBreak.index + lineBreak[0].length;
    yield { text: body.slice(start, lineBreak.index), start, next };
    start = next;
  }
  yield { text: body.slice(start), start, next: body.length };
}
