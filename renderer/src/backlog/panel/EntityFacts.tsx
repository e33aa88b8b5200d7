/*
 * Shows the facts of one backlog item as rows of menus and writes each choice as soon as it is
 * made. Priority, kind, size, executor and epic go through `change`, which sends one update to the
 * main process, while a stage goes through `moveCard`. The item's type decides which rows appear:
 * size for ideas, executor and epic for tasks. No choice is kept in state here, so the value
 * handed to a menu changes only when a new `item` comes in.
 */
import {
  BACKLOG_PRIORITIES,
  type BacklogTaskItem,
  type BoardStage,
  IDEA_SCOPES,
} from '../../../../shared/types/backlog';
import { mainProcess } from '../../data/mainProcess';
import { ChoiceMenu, type MenuChoice } from '../../overlays/ChoiceMenu';
import { attempt } from '../../overlays/toastMessages';
import { whyNotTo } from '../board';
import { moveCard } from '../deeds';

interface EntityFactsProps {
  item: BacklogTaskItem;
  stages: readonly BoardStage[];
  epics: readonly BacklogTaskItem[];
}

/** What can be chosen. A choice holds at once. */
export function EntityFacts({ item, stages, epics }: EntityFactsProps) {
  const { id: taskId, project_id: projectId, version: expectedVersion } = item;
  // Sends only the fields that were chosen, together with the version of the item as it was
  // rendered. After another update, a fresh `item` has to arrive before the next choice carries
  // the new version.
  const change = (fields: Partial<Parameters<typeof mainProcess.tasks.update.mutate>[0]>) =>
    void attempt(() => mainProcess.tasks.update.mutate({ projectId, taskId, expectedVersion, ...fields }));

  // A task or idea may lack a value that its menu must still show, so a null scope appears as
  // `open` and a null epic as `NO_EPIC`. Both are turned back into null before they are sent. The
  // stage that the item is in never gets a reason for being disabled.
  return (
    <dl className="facts">
      <Fact
        isWide
        label="Stage"
        value={item.stage_id}
        choices={stages.map((stage) => ({
          id: stage.id,
          label: stage.label,
          disabledBecause: stage.id === item.stage_id ? undefined : whyNotTo(stage, item),
        }))}
        onChange={(id) => {
          // The menu hands back only an id, but `moveCard` needs the stage itself. An id that is
          // no longer among the stages moves nothing.
          const stage = stages.find((one) => one.id === id);
          if (stage) moveCard(item, stage, stages);
        }}
      />
      <Fact
        label="Priority"
        value={item.priority}
        choices={BACKLOG_PRIORITIES.map((id) => ({ id, label: id }))}
        onChange={(priority) => change({ priority })}
      />
      <Fact
        label="Kind"
        value={item.category}
        choices={[
          { id: 'feature', label: 'Something new' },
          { id: 'bug', label: 'A defect' },
          { id: 'chore', label: 'Upkeep' },
        ]}
        onChange={(category) => change({ category })}
      />
      {item.type === 'idea' && (
        <Fact
          label="Size"
          value={item.scope ?? 'open'}
          choices={[
            { id: 'open', label: 'Not said' },
            ...IDEA_SCOPES.map((id) => ({ id, label: id === 'small' ? 'Small' : 'Large' })),
          ]}
          onChange={(scope) => change({ scope: scope === 'open' ? null : scope })}
        />
      )}
      {item.type === 'task' && (
        <>
          <Fact
            label="Done by"
            value={item.executor}
            choices={[
              { id: 'agent', label: 'An agent' },
              { id: 'human', label: 'A person', about: 'No sprint waits for it.' },
            ]}
            onChange={(executor) => change({ executor })}
          />
          <Fact
            isWide
            label="Epic"
            value={item.parent_epic_id ?? NO_EPIC}
            choices={[
              { id: NO_EPIC, label: 'None' },
              ...epics.map(({ id, title }) => ({ id, label: title })),
            ]}
            onChange={(id) => change({ parentEpicId: id === NO_EPIC ? null : id })}
          />
        </>
      )}
    </dl>
  );
}

/**
 * Stands for "None" in the epic menu, whose ids must be strings. It must differ from every real
 * epic id.
 */
const NO_EPIC = '';

interface FactProps<Id extends string> {
  label: string;
  value: Id;
  choices: readonly MenuChoice<Id>[];
  onChange: (id: Id) => void;
  /** Its choices have long names. */
  isWide?: boolean;
}

/**
 * `Id` ties the value, the choices and `onChange` to the same set of strings, so a row cannot
 * offer an id that its handler does not accept. `isWide` is taken out because the rest is spread
 * into the menu.
 */
function Fact<Id extends string>({ isWide, ...choice }: FactProps<Id>) {
  return (
    <div className={isWide ? 'wide' : undefined}>
      <dt>{choice.label}</dt>
      <dd>
        <ChoiceMenu look="bare" {...choice} />
      </dd>
    </div>
  );
}
