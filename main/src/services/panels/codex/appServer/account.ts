/*
 * Checks an unknown answer against a zod schema and returns the typed account, or throws an error
 * that tells the user to log in.
 */
import { z } from 'zod';

const chatGptAccount = z.object({
  account: z.object({ type: z.literal('chatgpt'), email: z.string().nullable(), planType: z.string() }),
  requiresOpenaiAuth: z.boolean(),
});
export type CodexChatGptAccount = z.infer<typeof chatGptAccount>;

export class CodexChatGptAuthRequiredError extends Error {
  override readonly name = 'CodexChatGptAuthRequiredError';

  constructor() {
    super('Codex requires a ChatGPT login. Run `codex login` and try again.');
  }
}

/** Reads the answer to "account/read". Keys and tokens of other kinds do not count. */
export function requireCodexChatGptAccount(answer: unknown): CodexChatGptAccount {
  // `safeParse` does not throw, so a null account or another `type` ends in the same login error.
  const account = chatGptAccount.safeParse(answer);
  if (account.success) return account.data;
  throw new CodexChatGptAuthRequiredError();
}
