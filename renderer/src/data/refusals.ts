import type { TaskChangeErrorCode } from '../../../shared/types/backlog';

type InboxCode = 'invalid_status' | 'invalid_payload' | 'invalid_entity';

/** What the backlog and the inbox refuse, as a person understands it. */
const SENTENCES: Record<TaskChangeErrorCode | InboxCode, string> = {
  not_found: 'It is no longer there.',
  concurrency: 'It was changed meanwhile. Look at it again.',
  invalid_parent: 'It cannot stand under that epic.',
  invalid_lineage: 'It cannot belong to that idea.',
  idea_needs_epic: 'The idea has one task already. Several need an epic that holds them together.',
  invalid_dependency: 'A task cannot wait for itself.',
  dependency_cycle: 'Then each would wait for the other.',
  forbidden_stage: 'Cards come there by themselves, once an agent works on them.',
  active_runs: 'An agent works on it. Stop that first.',
  invalid_executor: 'Only a task can be given to somebody.',
  invalid_file: 'One of its files lies outside the project.',
  experiment_sandboxed: 'It belongs to an experiment that is not decided yet.',
  experiment_sweep_failed: 'Not everything of the experiment could be cleared away.',
  remote_only: 'Only another of your computers may do that.',
  ref_conflict: 'Another one already has this number.',
  invalid_status: 'It was settled meanwhile.',
  invalid_payload: 'That does not answer what was asked.',
  invalid_entity: 'What it speaks of is no longer there.',
};

/** What the main process says about workflows and their variants is told apart by words in it. */
const ABOUT_WORKFLOWS: readonly (readonly [words: string, sentence: string])[] = [
  ['not found', 'It is no longer there.'],
  ['run history', 'Runs hang on it, so it has to stay. You can put it away.'],
  ['already exists', 'Another one is called that already.'],
];

/** The message of a refusal begins with its code, which says more to us than to a person. */
export function refusalInWords(message: string): string | undefined {
  if (message.startsWith('WorkflowRegistry.')) {
    return ABOUT_WORKFLOWS.find(([words]) => message.includes(words))?.[1];
  }
  const [, code = '', rest] = /^([a-z]+(?:_[a-z]+)*): (.*)/s.exec(message) ?? [];
  if (Object.hasOwn(SENTENCES, code)) return SENTENCES[code as keyof typeof SENTENCES];
  return code.includes('_') ? rest : undefined;
}
