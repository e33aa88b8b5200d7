/** Tells that the agent has finished its turn, and whether agents that it has sent off go on. */
import { isRecord } from '../../../../shared/utils/isRecord';
import { tellProgram } from './hookProcess';

/** They may run for ever. Every other task in the background is an agent or has some. */
const COMMANDS: readonly unknown[] = ['shell', 'monitor', 'MCP task'];

void tellProgram('interactive-turn-end', ({ background_tasks: tasks }) => ({
  isGoingOn: Array.isArray(tasks) && tasks.filter(isRecord).some(({ type }) => !COMMANDS.includes(type)),
}));
