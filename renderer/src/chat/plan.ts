/*
 * Replays an agent's tool calls in order to arrive at its current plan. Some calls replace the
 * whole list, others add a step or change one, so the outcome depends on their order. Input is
 * checked field by field, because its shape is not guaranteed.
 */
import type { ToolCall } from '../../../shared/types/unifiedMessage';
import { isRecord } from '../../../shared/utils/isRecord';

interface PlanStep {
  id: string;
  text: string;
  state: 'open' | 'current' | 'done';
}

/** The steps that the agent has set itself, from the calls with which it keeps its list. */
export function planOf(calls: Iterable<ToolCall>): PlanStep[] {
  let steps: PlanStep[] = [];
  for (const { id, name, input, status, result } of calls) {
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
        // Later updates name a step by the number in this result: "Task #2 created" gives "2".
        // Without a result, the call's own id stands in.
        const number = /#(\S+)/.exec(result?.content ?? '')?.[1] ?? id;
        steps = [...steps, { id: number, text: textOf(input.subject), state: 'open' }];
        break;
      }
      case 'taskupdate':
        // `flatMap` lets `updated` return an empty list to remove a step. An unknown `taskId`
        // changes nothing.
        steps = steps.flatMap((step) => (step.id === input.taskId ? updated(step, input) : step));
    }
  }
  return steps;
}

/**
 * Anything but an array gives an empty plan, and entries that are not records are dropped before
 * the ids are counted.
 */
const listed = (items: unknown): PlanStep[] =>
  (Array.isArray(items) ? items.filter(isRecord) : []).map((item, index) => ({
    id: String(index),
    text: textOf(item.content ?? item.step),
    state: stateOf(item.status),
  }));

function updated(step: PlanStep, { subject, status }: Record<string, unknown>): PlanStep[] {
  if (status === 'deleted') return [];
  const state = status === undefined ? step.state : stateOf(status);
  // An absent or empty subject keeps the old text.
  return [{ ...step, text: textOf(subject) || step.text, state }];
}

const stateOf = (status: unknown): PlanStep['state'] =>
  status === 'completed' ? 'done' : status === 'in_progress' ? 'current' : 'open';

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
