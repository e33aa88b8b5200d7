/** Asks before each tool call of an agent in a terminal. Without an answer there is no leave. */
import { isRecord } from '../../../../shared/utils/isRecord';
import { errorMessage } from '../../utils/errorMessage';
import { OWN_FILES_ONLY } from './environment';
import { askProgram, readHookInput } from './hookProcess';

async function decide(): Promise<object> {
  const { tool_name: toolName, tool_input: toolInput, cwd } = await readHookInput();
  const ownFilesOnly = process.argv.includes(OWN_FILES_ONLY);
  const outcome = await askProgram('shell-approval-request', { toolName, toolInput, cwd, ownFilesOnly });
  if (!outcome.ok) return deny(`Halvoran cannot decide about this call: ${outcome.error.code}.`);
  if (ownFilesOnly && outcome.data === null) return {}; // the agent decides
  return isRecord(outcome.data) ? outcome.data : deny('Halvoran has not decided about this call.');
}

function deny(permissionDecisionReason: string): object {
  return { permissionDecision: 'deny', permissionDecisionReason };
}

decide()
  .catch((error: unknown) => deny(errorMessage(error)))
  .then((verdict) => {
    const answer = { hookSpecificOutput: { hookEventName: 'PreToolUse', ...verdict } };
    process.stdout.write(JSON.stringify(answer), () => process.exit());
  });
