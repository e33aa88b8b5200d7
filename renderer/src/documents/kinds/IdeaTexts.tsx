/*
 * Draws the spec, the summary or the architecture of each idea in a run, straight from the live
 * ideas instead of a stored artifact. TEXTS picks the text for the kind, and ideas without one are
 * left out. Summaries are shown as loosely noted texts, the other kinds as noted texts tied to
 * their idea by its id.
 */
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import {
  extractArchDesignSection,
  replaceArchDesignSection,
} from '../../../../shared/utils/markdownSections';
import { Placeholder } from '../../components/states/Placeholder';
import { Quiet } from '../../components/states/Quiet';
import { useRunIdeas } from '../documentsData';
import { LooselyNotedText, NotedText } from '../notes/NotedText';
import { useIsSettled } from '../useIsSettled';

type Kind = 'idea-spec' | 'idea-summary' | 'arch-design';

interface IdeaTextsProps {
  runId: string;
  projectId: number;
  kind: Kind;
}

/** What is drawn from the ideas themselves, so it is always as they stand now. */
export function IdeaTexts({ runId, projectId, kind }: IdeaTextsProps) {
  const query = useRunIdeas(runId, projectId);
  const isSettled = useIsSettled(runId);
  if (!query.data) return <Placeholder what="The document" query={query} />;
  const texts = query.data.flatMap((idea) => {
    const text = TEXTS[kind](idea);
    return text ? { idea, text } : [];
  });
  // Reached when the run has no ideas as well as when none of them has a text of this kind.
  if (texts.length === 0) return <Quiet title="Nothing stands in it yet" />;
  // The plain title "Architecture" depends on the texts left, not on the ideas: three ideas of
  // which one has that section still get it.
  return (
    <div className="paperwork">
      {texts.map(({ idea, text }) =>
        kind === 'idea-summary' ? (
          <LooselyNotedText
            key={idea.id}
            runId={runId}
            title={`${idea.title}, in short`}
            text={text}
            isSettled={isSettled}
          />
        ) : (
          <NotedText
            key={idea.id}
            document={{ runId, atype: kind, sourceRef: idea.id }}
            projectId={projectId}
            title={kind === 'arch-design' && texts.length === 1 ? 'Architecture' : idea.title}
            text={text}
            isSettled={isSettled}
          />
        ),
      )}
    </div>
  );
}

/**
 * A spec falls back to the summary when the body is null or empty. A summary falls back to the
 * body only when it is null or undefined; an empty one stays empty, and its idea is left out.
 */
const TEXTS: Record<Kind, (idea: BacklogTaskItem) => string | null> = {
  'idea-spec': ({ body, summary }) => (body ? withoutArchitecture(body) : summary),
  'idea-summary': ({ summary, body }) => summary ?? body,
  'arch-design': ({ body }) => extractArchDesignSection(body),
};

/**
 * The architecture has a kind of its own, so the spec leaves it out. A body without that section
 * is returned unchanged.
 */
const withoutArchitecture = (body: string): string =>
  extractArchDesignSection(body) === null ? body : replaceArchDesignSection(body, '');
