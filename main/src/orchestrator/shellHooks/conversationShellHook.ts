/** Tells that the user has turned to another conversation in the terminal, a new one or an earlier one. */
import { tellProgram } from './hookProcess';

void tellProgram('interactive-conversation', ({ session_id: conversationId, source }) => ({
  conversationId,
  isResumed: source === 'resume',
}));
