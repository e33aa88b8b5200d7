import type { Workflow } from '../../../shared/types/workflowRows';
import { type HalvoranWorkflowName, isHalvoranWorkflowName } from '../../../shared/types/workflows';
import { keyInWords } from '../agents/groups';

/** What each workflow that ships is there for. */
const PURPOSES: Record<HalvoranWorkflowName, string> = {
  planner: 'Idea to approved plan',
  sprint: 'Tasks to landed code, in lanes',
  ship: 'Idea to landed code',
  launch: 'Interview, then many ideas',
  compound: 'Work off findings',
  'verify-setup': 'Teach it to test your app',
};

type Named = Pick<Workflow, 'name'>;

/** The person's own keep the name that they were given. */
export const nameOf = ({ name }: Named): string => (isHalvoranWorkflowName(name) ? keyInWords(name) : name);

export const purposeOf = ({ name }: Named): string | undefined =>
  isHalvoranWorkflowName(name) ? PURPOSES[name] : undefined;
