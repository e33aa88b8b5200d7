import {
  type DocumentFeedbackAtype,
  type FeedbackComment,
  isElementAnchor,
} from '../../../../shared/types/feedback';
import { extractArchDesignSection } from '../../../../shared/utils/markdownSections';
import { ARCH_HEADING_LINE } from './revisedBody';

const OUTPUT: Record<DocumentFeedbackAtype, string> = {
  'idea-spec':
    'Answer with the complete revised document, not only with what you changed. Leave its ' +
    `"${ARCH_HEADING_LINE}" section exactly as it is.`,
  'arch-design':
    `Answer with the complete revised architecture section alone. It begins with the line "${ARCH_HEADING_LINE}" ` +
    'and has no other second-level heading.',
};

export interface RevisionQuestion {
  prompt: string;
  /** What the prompt tells of. */
  document: string;
  notes: readonly { quote: string; text: string }[];
}

export function askForRevision(
  atype: DocumentFeedbackAtype,
  body: string,
  comments: readonly FeedbackComment[],
): RevisionQuestion {
  const document = atype === 'idea-spec' ? body : (extractArchDesignSection(body) ?? '');
  const notes = comments.map(({ anchor, body: text }) => ({
    quote: isElementAnchor(anchor) ? '' : anchor.quote,
    text,
  }));
  const prompt = `Revise a planning document as its reader asks. Work in every comment below, and change nothing that no comment
is about. Where a comment asks a question, answer it in the document.

${OUTPUT[atype]} Put it into \`revisedDocument\`, as markdown without a code block around it.

<document>
${document}
</document>

${notes.map((note, index) => describe(note, index + 1, body)).join('\n\n')}`;
  return { prompt, document, notes };
}

function describe({ quote, text }: RevisionQuestion['notes'][number], number: number, body: string): string {
  const warning = body.includes(quote)
    ? ''
    : '\nThis passage no longer appears verbatim in the current document. Find what it has become.\n';
  return `<comment number="${number}">
<passage>
${quote}
</passage>${warning}
${text}
</comment>`;
}
