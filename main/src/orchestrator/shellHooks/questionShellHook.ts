/** Tells that the agent asks its user something in the terminal. It decides nothing. */
import { tellProgram } from './hookProcess';

void tellProgram('interactive-question', ({ tool_input: toolInput, tool_use_id: toolUseId }) => ({
  toolInput,
  toolUseId,
}));
