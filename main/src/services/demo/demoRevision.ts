import type { RevisionQuestion } from '../../orchestrator/feedback';

/** In place of the agent that works notes into a document: each one stands below the passage that it is about. */
export function demoRevision({ document, notes }: RevisionQuestion): { revisedDocument: string } {
  const paragraphs = document.split('\n\n');
  for (const { quote, text } of notes) {
    const place = paragraphs.findIndex((paragraph) => paragraph.includes(quote));
    paragraphs.splice(place < 0 ? paragraphs.length : place + 1, 0, `As you asked: ${text}`);
  }
  return { revisedDocument: paragraphs.join('\n\n') };
}
