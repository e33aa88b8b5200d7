/** How a revised document becomes part of its idea again, without touching what nobody has commented on. */
import type { DocumentFeedbackAtype } from '../../../../shared/types/feedback';
import {
  ARCH_DESIGN_LINE_RE,
  extractArchDesignSection,
  fenceScanner,
  H2_LINE_RE,
  openFenceOf,
  replaceArchDesignSection,
} from '../../../../shared/utils/markdownSections';

export const ARCH_HEADING_LINE = '## Architecture design';

export type ComposedBody = { ok: true; body: string } | { ok: false; reason: string };

/** An architecture is a section of the idea's body; a spec is all the rest of it. */
export function composeNewBody(atype: DocumentFeedbackAtype, body: string, answer: string): ComposedBody {
  if (atype === 'arch-design') {
    const valid = validateArchSection(answer);
    return valid.ok
      ? { ok: true, body: replaceArchDesignSection(body, valid.section) }
      : {
          ok: false,
          reason:
            'the revision agent returned content outside the architecture section — feedback was not applied',
        };
  }
  const architecture = extractArchDesignSection(body);
  if (architecture === null) return { ok: true, body: answer };
  const revised = replaceArchDesignSection(answer, `${ARCH_HEADING_LINE}\n\n${architecture}`);
  // A code block that the answer leaves open, or a second section, would change the architecture unseen.
  return extractArchDesignSection(revised) === architecture
    ? { ok: true, body: revised }
    : {
        ok: false,
        reason: 'the revised spec would have changed the architecture — feedback was not applied',
      };
}

/** Refuses an answer of which a part would land outside the section. */
export function validateArchSection(answer: string): { ok: true; section: string } | { ok: false } {
  const section = answer.replace(/^(?:[^\S\n]*\n)+/, '');
  const lines = section.split(/\r?\n/);
  const hasHeading = ARCH_DESIGN_LINE_RE.test(lines[0] ?? '');
  const isFenced = fenceScanner();
  const strays = lines.filter((line, index) => !isFenced(line) && H2_LINE_RE.test(line) && index > 0);
  const beginsElsewhere = !hasHeading && H2_LINE_RE.test(lines[0] ?? '');
  if (strays.length > 0 || beginsElsewhere || openFenceOf(section) !== null) return { ok: false };
  return { ok: true, section: hasHeading ? section : `${ARCH_HEADING_LINE}\n\n${answer}` };
}
