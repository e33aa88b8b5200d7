import type { PlanStep } from '../types/conversation';
import type { UnifiedMessage } from '../types/unifiedMessage';
import { isRecord } from '../utils/isRecord';

/**
 * The steps that the agent has set itself, from the calls with which it keeps its list. `earlier` is how the list stood
 * before these messages.
 */
export function planOf(messages: readonly UnifiedMessage[], earlier: readonly PlanStep[] = []): PlanStep[] {
  let steps = [...earlier];
  for (const segment of messages.flatMap(({ segments }) => segments)) {
    if (segment.type !== 'tool_call') continue;
    const { id, name, input, status, result } = segment.tool;
    if (status === 'error') continue; // not every model may keep one
    switch (name.toLowerCase()) {
      case 'todowrite':
      case 'todo':
        steps = listed(input.todos);
        break;
      case 'update_plan':
        steps = listed(input.plan);
        break;
      case 'taskcreate': {
        const number = /#(\S+)/.exec(result?.content ?? '')?.[1] ?? id;
        // Whoever has done all of them begins a new list.
        const isOver = steps.every(({ state }) => state === 'done');
        steps = [...(isOver ? [] : steps), { id: number, text: textOf(input.subject), state: 'open' }];
        break;
      }
      case 'taskupdate':
        steps = steps.flatMap((step) => (step.id === input.taskId ? updated(step, input) : step));
    }
  }
  return steps;
}

const listed = (items: unknown): PlanStep[] =>
  (Array.isArray(items) ? items.filter(isRecord) : []).map((item, index) => ({
    id: String(index),
    text: textOf(item.content ?? item.step),
    state: stateOf(item.status),
  }));

function updated(step: PlanStep, { subject, status }: Record<string, unknown>): PlanStep[] {
  if (status === 'deleted') return [];
  const state = status === undefined ? step.state : stateOf(status);
  return [{ ...step, text: textOf(subject) || step.text, state }];
}

const stateOf = (status: unknown): PlanStep['state'] =>
  status === 'completed' ? 'done' : status === 'in_progress' ? 'current' : 'open';

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
