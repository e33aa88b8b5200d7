/*
 * Chooses how a document is drawn by its kind. Kinds that are drawn from ideas get only the run
 * and load their texts themselves, while prototypes get the payload of the first artifact as their
 * version. Any other kind is shown as text, which textOf takes out of that payload.
 */
import { isRecord } from '../../../shared/utils/isRecord';
import { parsedJson } from '../../../shared/utils/parsedJson';
import { Quiet } from '../components/states/Quiet';
import { LivePrototype } from '../design/LivePrototype';
import type { RunDocument } from './documentsData';
import { IdeaTexts } from './kinds/IdeaTexts';
import { Plan } from './kinds/Plan';
import { PrototypePage } from './kinds/PrototypePage';
import { LooselyNotedText } from './notes/NotedText';
import { useIsSettled } from './useIsSettled';

interface DocumentContentProps {
  document: RunDocument;
  projectId: number;
}

/** A document as people read it. */
export function DocumentContent({ document, projectId }: DocumentContentProps) {
  const { runId, atype, name, artifacts } = document;
  // Only the default case uses it, but a hook has to run on every render, so it stands before the
  // switch.
  const isSettled = useIsSettled(runId);
  switch (atype) {
    case 'idea-spec':
    case 'idea-summary':
    case 'arch-design':
      return <IdeaTexts runId={runId} projectId={projectId} kind={atype} />;
    case 'decomposed-stories':
      return <Plan runId={runId} projectId={projectId} />;
    case 'interactive-prototype':
      // A changed payload is a new version, and that makes LivePrototype build its frame anew.
      return <LivePrototype runId={runId} version={artifacts[0]?.payloadJson ?? ''} />;
    case 'ui-prototype':
      return <PrototypePage runId={runId} version={artifacts[0]?.payloadJson ?? ''} />;
    default: {
      const text = textOf(artifacts[0]?.payloadJson);
      if (!text) return <Quiet title="Nothing stands in it yet" />;
      return (
        <div className="paperwork">
          <LooselyNotedText runId={runId} title={name} text={text} isSettled={isSettled} />
        </div>
      );
    }
  }
}

/** What an agent has written into it, or where it leads. */
function textOf(payloadJson: string | null | undefined): string {
  const payload = parsedJson(payloadJson);
  if (!isRecord(payload)) return '';
  // Markdown wins over an address when both are there. An address alone is put in angle brackets,
  // which Markdown reads as a link.
  if (typeof payload.markdown === 'string') return payload.markdown;
  return typeof payload.url === 'string' ? `<${payload.url}>` : '';
}
