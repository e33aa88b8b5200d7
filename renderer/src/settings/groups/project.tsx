/*
 * Builds the settings of the current project, which live on the project's own record and not in
 * the app's settings. Most entries go through useOfProject: it reads a field from the current
 * project, and on saving sends an update to the main process and then reads the projects again.
 * The order and removal entries follow the same path of request first, reading again second.
 * Without a project, useMissing puts an invitation to add one in place of the sections.
 */
import { ArrowUp } from 'lucide-react';
import { useState } from 'react';
import type { ListedProject, ProjectUpdate } from '../../../../shared/types/project';
import { SOLUTION_THOROUGHNESS_LEVELS } from '../../../../shared/utils/thoroughness';
import { ActionButton } from '../../actions/ActionButton';
import { Confirmation } from '../../components/asks/Confirmation';
import { Button } from '../../components/basics/Button';
import { Quiet } from '../../components/states/Quiet';
import { requests } from '../../data/requests';
import { attempt } from '../../overlays/toastMessages';
import { addProjectAction } from '../../projects/ProjectMenu';
import { readProjectsAgain, useCurrentProject, useProjects } from '../../projects/projects';
import { choice, choicesOf } from '../entries/choice';
import { toggle } from '../entries/toggle';
import { asText, type Reading, written } from '../entries/written';
import type { Held } from '../held';
import type { Setting, SettingsGroup } from '../setting';

/** Something that is kept with the project itself. */
function useOfProject<Value>(
  usual: Value,
  read: (project: ListedProject) => Value | null,
  change: (value: Value | undefined) => ProjectUpdate,
): Held<Value> {
  const project = useCurrentProject();
  // The fallback applies to null and undefined only, so a read that gives false keeps it. For the
  // "Agents ask" toggle, a stored 'ignore' reads as false and stays false, although the usual
  // value is true.
  return {
    value: (project && read(project)) ?? usual,
    usual,
    // An undefined value is passed on to change, which decides what going back to the usual means
    // for its field: textOf sends null, for example, while the permission toggle sends 'approve'.
    save: async (value) => {
      // The hook also runs while there is no project, where reading gives the usual value. Saving
      // has nowhere to go then and must fail loudly.
      if (!project) throw new Error('There is no project yet.');
      await requests.projects.update(project.id, change(value));
      // The shown value comes from the list of projects, so without this the field would keep
      // showing the old one after a successful save.
      await readProjectsAgain();
    },
  };
}

type TextColumn = 'run_script' | 'system_prompt' | 'worktree_folder';

/**
 * Makes the hook for a text column. An undefined text is sent as null, which then reads back as
 * the usual text: clearing worktree_folder shows 'worktrees' again.
 */
const textOf =
  (column: TextColumn, usual = '') =>
  () =>
    useOfProject(
      usual,
      (project) => project[column],
      (text) => ({ [column]: text ?? null }),
    );

const removal: Setting = {
  id: 'project.remove',
  name: 'Take this project out of Halvoran',
  words: 'delete remove',
  Entry: () => {
    const project = useCurrentProject();
    const [isSure, setSure] = useState(false);
    if (!project) return null;
    // Uses the project of the render in which the question was asked, so the id that is deleted
    // belongs to the name that was confirmed. If the deletion fails, the list is not read again.
    const remove = async () => {
      await requests.projects.delete(project.id);
      await readProjectsAgain();
    };
    if (!isSure) return <Button onClick={() => setSure(true)}>Take {project.name} out</Button>;
    return (
      <Confirmation
        question={`Take ${project.name} out of Halvoran?`}
        confirm="Take it out"
        keep="Keep it"
        onConfirm={() => {
          // The question closes before the deletion starts. If another project becomes the current
          // one while this stays mounted, it must not find a confirmation already open.
          setSure(false);
          void attempt(remove);
        }}
        onKeep={() => setSure(false)}
      >
        Its sessions end, and their worktrees with everything uncommitted, its backlog and its runs are gone
        for good. The repository stays, with every branch that holds unmerged work.
      </Confirmation>
    );
  },
};

const order: Setting = {
  id: 'project.order',
  name: 'Order of the projects',
  words: 'sort move',
  Entry: () => {
    const projects = useProjects() ?? [];
    const moveUp = async (index: number) => {
      const ids = projects.map(({ id }) => id);
      // The inner splice runs first and takes the project out, then the outer one puts it back one
      // place earlier. With a, b, c and index 2, c is removed and inserted at 1, which gives a, c,
      // b. Index 0 must not come here: -1 counts from the end and would move the first project
      // down, which is why its row has no button.
      ids.splice(index - 1, 0, ...ids.splice(index, 1));
      // Every project gets a new place, not just the two that changed. In the example a gets 0, c
      // gets 1 and b gets 2, so the numbers stay without gaps or duplicates.
      const places = ids.map((id, displayOrder) => ({ id, displayOrder }));
      await requests.projects.reorder(places);
      await readProjectsAgain();
    };
    return (
      <ol>
        {projects.map(({ id, name }, index) => (
          <li key={id} className="row-x">
            <span className="grow cut">{name}</span>
            {index > 0 && (
              <Button
                look="bare"
                isSmall
                icon={ArrowUp}
                aria-label={`Move ${name} up`}
                onClick={() => attempt(() => moveUp(index))}
              />
            )}
          </li>
        ))}
      </ol>
    );
  },
};

/**
 * Stands for a level that is not set, since a choice needs an id where the record holds null. It
 * must not equal the name of a real level.
 */
const THOROUGHNESS_UNSAID = 'unsaid';

export const project: SettingsGroup = {
  id: 'project',
  name: 'This project',
  useMissing: () => {
    const projects = useProjects();
    // While the projects are still loading the length is undefined, which also differs from 0, so
    // nothing is claimed to be missing. Only a loaded, empty list gets the invitation.
    if (projects?.length !== 0) return null;
    return (
      <Quiet title="There is no project yet" about="Its settings stand here once you have added one.">
        <ActionButton action={addProjectAction} />
      </Quiet>
    );
  },
  sections: [
    {
      title: 'The project',
      Head: () => <code className="cut">{useCurrentProject()?.path}</code>,
      settings: [
        written({
          id: 'project.name',
          name: 'Name',
          useHeld: () =>
            useOfProject(
              '',
              ({ name }) => name,
              (name) => ({ name }),
            ),
          toText: (name) => name,
          // A name of nothing but spaces is refused, and any other is stored without the spaces
          // around it: "  Shop " becomes "Shop".
          fromText: (text): Reading<string> =>
            text.trim() ? { value: text.trim() } : { objection: 'A project needs a name.' },
        }),
        written({
          id: 'project.run_script',
          name: 'Run',
          about: 'The command behind "Run" of its sessions.',
          words: 'script start development server',
          useHeld: textOf('run_script'),
          ...asText,
        }),
        written({
          id: 'project.system_prompt',
          name: 'What every agent is told here',
          words: 'system prompt instructions',
          isLong: true,
          useHeld: textOf('system_prompt'),
          ...asText,
        }),
      ],
    },
    {
      title: 'How agents work in it',
      isBeside: true,
      settings: [
        toggle({
          id: 'project.default_permission_mode',
          name: 'Agents ask',
          about: 'Off, agents of new sessions never ask, whatever their mode says.',
          words: 'permission approve ignore',
          // Every mode but 'ignore' reads as asking, including one that was never set. Going back
          // to the usual writes 'approve'.
          useHeld: () =>
            useOfProject(
              true,
              ({ default_permission_mode: mode }) => mode !== 'ignore',
              (asks = true) => ({ default_permission_mode: asks ? 'approve' : 'ignore' }),
            ),
        }),
        toggle({
          id: 'project.permission_trust',
          name: 'Trust its own agent settings',
          about:
            'They can allow tools and start programs. Only if you trust everybody who can change the repository.',
          // Trust needs the exact word 'trusted'; a missing answer and 'declined' both show as
          // off. Switching off, or going back to the usual, writes 'declined' and does not clear
          // the field.
          useHeld: () =>
            useOfProject(
              false,
              ({ permission_trust: trust }) => trust === 'trusted',
              (isTrusted) => ({ permission_trust: isTrusted ? 'trusted' : 'declined' }),
            ),
        }),
        choice({
          id: 'project.solution_thoroughness',
          name: 'How finished work should be',
          words: 'thoroughness prototype production',
          // The chosen id is looked up among the real levels before it is sent.
          // THOROUGHNESS_UNSAID is not found there, so null is stored, and null reads back as that
          // same choice.
          useHeld: () =>
            useOfProject(
              THOROUGHNESS_UNSAID,
              ({ solution_thoroughness: level }) => level,
              (chosen) => ({
                solution_thoroughness: SOLUTION_THOROUGHNESS_LEVELS.find((level) => level === chosen) ?? null,
              }),
            ),
          useChoices: choicesOf({
            [THOROUGHNESS_UNSAID]: ['As each brief says', 'Agents ask where it says nothing.'],
            prototype: ['A prototype', 'It shows an idea.'],
            v1: ['A first version', 'People use it.'],
            production: ['Made to last', 'Many people rely on it.'],
          }),
        }),
        written({
          id: 'project.worktree_folder',
          name: 'Worktrees go to',
          about: 'A folder inside the project, or a whole path.',
          useHeld: textOf('worktree_folder', 'worktrees'),
          ...asText,
        }),
      ],
    },
    { title: 'Order of the projects', isBeside: true, settings: [order] },
    { title: 'No longer needed?', isBeside: true, settings: [removal] },
  ],
};
