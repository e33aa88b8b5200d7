/** Offers the board and the sprints to agents. */
import { registerAgentTool } from '../mcpServer/toolRegistry';
import {
  createSprintBatch,
  createSprintBatchInput,
  listSprintTasks,
  listSprintTasksInput,
  updateSprintTask,
  updateSprintTaskInput,
} from '../sprintLanes';
import {
  createTask,
  createTaskInput,
  getTask,
  getTaskInput,
  listTasks,
  listTasksInput,
  type TaskToolsDeps,
  updateTask,
  updateTaskInput,
} from './taskTools';

/**
 * Each entry joins a name and a description for the agent with an input schema and a handler. The
 * handlers close over `deps`, so the call is needed once at startup, before agents ask for tools.
 * The same `deps` also serve the sprint functions.
 */
export function registerBacklogTools(deps: TaskToolsDeps): void {
  // The four board tools are open to both kinds of caller. The sprint tools below list `flow`
  // alone, since a sprint belongs to a run. `as const` keeps the literal types.
  const callers = ['flow', 'chat'] as const;

  registerAgentTool({
    name: 'halvoran_create_task',
    callers,
    access: 'write',
    upfront: true,
    description:
      'Put an idea, an epic or a task on the board. An idea that becomes more than one task needs an epic: create ' +
      'that first and name it as parent_epic_id. Answers with the new task_id and ref.',
    input: createTaskInput,
    // The caller arrives beside the arguments, so an agent does not state in its input which run
    // it speaks for.
    handler: (args, caller) => createTask(deps, args, caller),
  });

  // The two lists behave differently, and the description is where an agent learns it: leaving out
  // a dependency does not remove it, while leaving a file out of `files` does.
  registerAgentTool({
    name: 'halvoran_update_task',
    callers,
    access: 'write',
    upfront: true,
    description:
      'Change an idea, an epic or a task. Fields that you leave out stay as they are; depends_on adds to what the ' +
      'task waits for, and files replaces the whole list.',
    input: updateTaskInput,
    handler: (args, caller) => updateTask(deps, args, caller),
  });

  // A long body comes in pieces. An agent passes `next` back as `offset` until an answer has none,
  // so the two names have to match the schema and the handler.
  registerAgentTool({
    name: 'halvoran_get_task',
    callers,
    access: 'read',
    upfront: true,
    description:
      'Read an idea, an epic or a task with its whole text. When the answer has "next", call again with it as ' +
      'offset for the rest of the body. halvoran_list_tasks lists what is below an idea or epic.',
    input: getTaskInput,
    handler: (args, caller) => getTask(deps, args, caller),
  });

  registerAgentTool({
    name: 'halvoran_list_tasks',
    callers,
    access: 'read',
    upfront: true,
    description:
      'List what is on the board. ready_to_work says that nothing has to be finished before a task, draft that ' +
      'nobody has approved its plan yet. When the answer has "next", call again with it for the rest.',
    input: listTasksInput,
    handler: (args, caller) => listTasks(deps, args, caller),
  });

  // May be repeated: a second call answers with `created: false` and the id of the existing batch,
  // so an agent that is unsure can simply ask again.
  registerAgentTool({
    name: 'halvoran_create_sprint_batch',
    callers: ['flow'],
    access: 'write',
    upfront: true,
    description:
      'Make the sprint of this run from the tasks that it has created. Asking again answers with the same sprint.',
    input: createSprintBatchInput,
    handler: (args, caller) => createSprintBatch(deps, args, caller),
  });

  // Refused for a run whose execution model is programmatic, even though the tool is registered
  // for flows.
  registerAgentTool({
    name: 'halvoran_update_sprint_task',
    callers: ['flow'],
    access: 'write',
    upfront: true,
    description:
      'Tell how far a task of the sprint has come: when it reaches a step, is given back, or is finished.',
    input: updateSprintTaskInput,
    handler: (args, caller) => updateSprintTask(deps, args, caller),
  });

  registerAgentTool({
    name: 'halvoran_list_sprint_tasks',
    callers: ['flow'],
    access: 'read',
    upfront: true,
    description: 'List the tasks of the sprint, each with its status, its step and what it waits for.',
    input: listSprintTasksInput,
    // The arguments are ignored, because the caller alone determines which sprint is listed.
    handler: (_args, caller) => listSprintTasks(deps, caller),
  });
}
