/*
 * Shows the dialog in which a sentence, files and a few choices become a new session or a workflow
 * run. The text lives in a draft under `START_DRAFT`, and `isStarting` decides whether the dialog
 * is open. Starting closes and clears everything at once and then waits for the session; if that
 * fails, the message and the choices come back and the dialog opens again with the refusal. The
 * workflow path clears the draft only after its run has started.
 */
import { FolderPlus, Paperclip, Workflow } from 'lucide-react';
import { useRef, useState } from 'react';
import { providerForRuntime, runtimeSupportsEffort } from '../../../shared/agents/runtimes';
import { AttachedFiles, FileInput } from '../chat/AttachedFiles';
import { withFiles } from '../chat/attachments';
import { FileNames } from '../chat/FileNames';
import { putMessageBack, useAttachments } from '../chat/useAttachments';
import { useFileNames } from '../chat/useFileNames';
import { StartDialog, StartOption } from '../components/start/StartDialog';
import { useValue, Value } from '../data/store';
import { settleDraft, useDraft } from '../data/useDraft';
import { goTo } from '../frame/journey';
import { START_DRAFT } from '../frame/startDraft';
import { addProjectAction } from '../projects/ProjectMenu';
import { useCurrentProject } from '../projects/projects';
import { openRunStart } from '../runs/starting/runRequest';
import { ASKS_ABOUT_CHOICES, startEffortChoices } from '../sessions/agentChoices';
import { useModels } from '../settings/modelChoices';
import { Refusal, RefusalText } from '../settings/Refusal';
import { wayToInstall } from '../settings/wayOut';
import { startSession } from './startSession';
import { useAgentChoices, useStartChoices, useWorkplaces } from './useStartChoices';

/**
 * Kept outside the component so that the actions in `feature.tsx` can open the dialog without
 * holding a reference to it.
 */
export const isStarting = new Value(false);

/** Files wait under this name until there is a session that they belong to. */
const PENDING_OWNER = `pending_${Date.now().toString(36)}`;

/** One sentence, and an agent begins. */
export function StartSession() {
  const project = useCurrentProject();
  const [draft, write] = useDraft(START_DRAFT);
  const files = useAttachments(START_DRAFT, PENDING_OWNER);
  const fileInput = useRef<HTMLInputElement>(null);
  // Shared by the dialog and the file name list, so both work on the same text field.
  const field = useRef<HTMLTextAreaElement>(null);
  const names = useFileNames({ of: { projectId: project?.id }, draft, onWrite: write, field });
  const [choices, choose, forgetChoices] = useStartChoices();
  const [refusal, setRefusal] = useState<unknown>();
  const provider = providerForRuntime(choices.runtime);
  // An empty list hides the effort option further down, as for a runtime that does not support
  // effort.
  const efforts = runtimeSupportsEffort(choices.runtime) ? startEffortChoices(provider) : [];

  const agents = useAgentChoices();
  const agent = agents.find(({ id }) => id === choices.runtime);
  // Stays undefined when the chosen runtime is not among the agents or nothing disables it. A text
  // here both blocks the start and takes the place of an earlier refusal.
  const obstacle = agent?.disabledBecause && `${agent.label} cannot start. ${agent.disabledBecause}`;

  const close = () => isStarting.set(false);
  const start = async (staysHere: boolean) => {
    // Stands before anything is cleared, so a start without a project leaves the draft and the
    // files as they are.
    if (!project) return;
    // All of this happens before the wait, so the person can already write the next message while
    // this session is being made.
    close();
    setRefusal(undefined);
    write('');
    files.put([]);
    forgetChoices(); // the next session may be under way before this one stands
    // `draft` and `files.paths` are the values of the render that made this function, so the
    // clearing above does not touch them. The same holds for `choices` below.
    const message = withFiles(draft, files.paths);
    try {
      const item = await startSession({ ...choices, projectId: project.id }, message);
      // Passed over for a start that stays here, so the person keeps the present view. The button
      // without staying leads to the new session.
      if (!staysHere) goTo({ view: 'session', item });
    } catch (error) {
      // The message goes back with its files worked into it, since both were cleared before the
      // attempt. `choose` likewise restores what `forgetChoices` dropped.
      putMessageBack(START_DRAFT, message);
      choose(choices);
      setRefusal(error);
      // Comes after the draft and the refusal are back in place, as the dialog was closed before
      // the attempt.
      isStarting.set(true);
    }
  };

  const startWorkflow = () => {
    close();
    openRunStart({
      words: withFiles(draft, files.paths),
      // Runs once the workflow has begun. Someone who leaves the run dialog without starting finds
      // the draft and files still here.
      onStarted: () => {
        settleDraft(START_DRAFT, draft);
        files.put([]);
      },
    });
  };

  // Several props below call hooks, such as `useValue` and `useModels`, so no early return may
  // come before this one. Choosing another agent sets model and effort to `auto`, since the
  // earlier picks were made from the lists of the former agent.
  return (
    <StartDialog
      isOpen={useValue(isStarting)}
      onClose={close}
      draft={draft}
      onWrite={names.write}
      textRef={field}
      takesKey={names.takesKey}
      hasOpenList={names.files.length > 0}
      onPaste={files.onPaste}
      refusal={
        obstacle ? (
          <RefusalText text={obstacle} wayOut={wayToInstall(provider)} onLeave={close} />
        ) : (
          refusal !== undefined && <Refusal error={refusal} onLeave={close} />
        )
      }
      disabledBecause={project ? obstacle : 'Add a project first.'}
      onStart={() => void start(false)}
      onStartAndStay={() => void start(true)}
      others={
        project
          ? [
              { id: 'start.attach', label: 'Attach', icon: Paperclip, run: () => fileInput.current?.click() },
              { id: 'start.workflow', label: 'As a workflow', icon: Workflow, run: startWorkflow },
            ]
          : [{ ...addProjectAction, icon: FolderPlus }]
      }
      hasFiles={files.paths.length > 0}
      files={
        <>
          <FileNames {...names} />
          <AttachedFiles {...files} />
          <FileInput inputRef={fileInput} add={files.add} />
        </>
      }
      options={
        <>
          <StartOption
            label="Agent"
            choices={agents}
            value={choices.runtime}
            onChange={(runtime) => choose({ runtime, model: 'auto', effort: 'auto' })}
          />
          <StartOption
            label="Model"
            choices={useModels(provider, choices.model)}
            value={choices.model}
            onChange={(model) => choose({ model })}
          />
          {efforts.length > 0 && (
            <StartOption
              label="Effort"
              choices={efforts}
              value={choices.effort}
              onChange={(effort) => choose({ effort })}
            />
          )}
          <StartOption
            label="Asks you about"
            choices={ASKS_ABOUT_CHOICES}
            value={choices.permissionMode}
            onChange={(permissionMode) => choose({ permissionMode })}
          />
          <StartOption
            label="Works in"
            choices={useWorkplaces(project?.id)}
            value={choices.place}
            onChange={(place) => choose({ place })}
          />
        </>
      }
    />
  );
}
