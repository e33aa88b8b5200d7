/*
 * Lists the parts of an idea, each with its name, its state and, where a document is linked to it,
 * a button that opens that document. The states come from `useIdeaParts` and the links from
 * `usePartLinks`, matched by component. `Judged` writes a person's choice and keeps no state, so
 * what it shows follows from the part it is given. The prototype also offers the design action, as
 * long as the idea is neither decomposed nor archived.
 */
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import {
  IDEA_COMPONENT_LABELS,
  type IdeaComponentProgress,
  type IdeaComponentState,
} from '../../../../shared/types/ideaComponents';
import { ActionButton } from '../../actions/ActionButton';
import { Button } from '../../components/basics/Button';
import { mainProcess } from '../../data/mainProcess';
import { designAction } from '../../design/startDesign';
import { openDocument } from '../../documents/openDocument';
import { ChoiceMenu, type MenuChoice } from '../../overlays/ChoiceMenu';
import { attempt } from '../../overlays/toastMessages';
import { stateOf, useIdeaParts, usePartLinks } from './partsData';

/**
 * Two of these are not states that can be set: 'old' only describes, and 'confirmed' is an answer
 * to it.
 */
type Judgement = IdeaComponentProgress | 'old' | 'confirmed';

const CHOICES: readonly MenuChoice<Judgement>[] = [
  { id: 'incomplete', label: 'Not complete' },
  { id: 'complete', label: 'Complete' },
  { id: 'skipped', label: 'Skipped', about: 'This idea does without it.' },
];

/** The steps in which an idea is thought through: how far each is, and where it can be read. */
export function PartsOfIdea({ idea }: { idea: BacklogTaskItem }) {
  // Until the parts are read, or if the idea is not among them, the list has no rows.
  const parts = useIdeaParts(idea.project_id)?.get(idea.id) ?? [];
  const { data: links = [] } = usePartLinks(idea);
  return (
    <dl className="facts idea-parts" aria-label="Parts">
      {parts.map((part) => {
        const { component } = part;
        const document = links.find((link) => link.component === component)?.artifact;
        const name = IDEA_COMPONENT_LABELS[component];
        return (
          <div key={component} className="wide">
            <dt>
              {document ? (
                <Button look="bare" isSmall onClick={() => attempt(() => openDocument(document))}>
                  {name}
                </Button>
              ) : (
                name
              )}
            </dt>
            <dd>
              <Judged ideaId={idea.id} part={part} />
              {component === 'prototype' && !idea.decomposed_at && !idea.archived_at && (
                <ActionButton look="bare" isSmall action={designAction(idea)} />
              )}
            </dd>
          </div>
        );
      })}
    </dl>
  );
}

/** What a person says about a part outweighs what follows from the idea. */
function Judged({ ideaId, part }: { ideaId: string; part: IdeaComponentState }) {
  const { component, state } = part;
  // Being out of date hides the state beneath it. A part that is complete but has `staleAt` set
  // shows "Out of date" and offers five choices; without `staleAt` it shows "Complete" and offers
  // three.
  const isOld = stateOf(part) === 'old';
  const old: MenuChoice<Judgement>[] = [
    { id: 'old', label: 'Out of date', about: 'The idea has changed since.' },
    { id: 'confirmed', label: 'Still right', about: 'As it stands, it fits the idea.' },
  ];
  return (
    <ChoiceMenu<Judgement>
      look="bare"
      label={IDEA_COMPONENT_LABELS[component]}
      choices={isOld ? [...old, ...CHOICES] : CHOICES}
      value={isOld ? 'old' : state}
      onChange={(judgement) =>
        void attempt(async () => {
          // This choice is what already holds, so nothing is written. It has to be ruled out
          // before `setState`, which takes only the three progress values.
          if (judgement === 'old') return;
          if (judgement === 'confirmed')
            await mainProcess.ideaComponents.clearStale.mutate({ ideaId, component });
          else await mainProcess.ideaComponents.setState.mutate({ ideaId, component, state: judgement });
        })
      }
    />
  );
}
