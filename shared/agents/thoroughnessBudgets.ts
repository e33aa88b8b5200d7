import type { SolutionThoroughness } from '../utils/thoroughness';
import type { CanonicalAgentKey } from './agentKeys';

type Budgets = Partial<Record<SolutionThoroughness, string>>;

/**
 * What an agent does differently when a project declares how thorough its solution has to be. The text goes
 * into the prompt of the agent's step as it stands; an agent without one works as usual.
 */
export const thoroughnessBudgets: Partial<Record<CanonicalAgentKey, Budgets>> = {
  architecture: {
    prototype:
      'This OVERRIDES your usual depth: the whole architecture takes at most 40 lines. Name the parts, what each ' +
      'one keeps and how they talk to each other. Leave out alternatives, migrations and scaling.',
    production:
      'This OVERRIDES your usual depth: for every part also give its failure modes and what the user sees then, ' +
      'how data is migrated and restored, and who may do what.',
  },
  tasks: {
    prototype:
      'This OVERRIDES your usual depth: give each task HAPPY-PATH acceptance criteria only, and no task of its own ' +
      'for error handling, settings or polish.',
    production:
      'This OVERRIDES your usual depth: the acceptance criteria of each task also cover errors, limits and what an ' +
      'existing installation keeps.',
  },
  'write-tests': {
    prototype: 'This OVERRIDES your usual depth: one test for the main path of the task is enough.',
    production:
      'This OVERRIDES your usual depth: cover the errors and limits that the acceptance criteria name, beside the ' +
      'main path.',
  },
  'code-review': {
    prototype:
      'This OVERRIDES your usual depth: only what breaks the main path or loses data is blocking. Report nothing ' +
      'about style or structure.',
  },
};
