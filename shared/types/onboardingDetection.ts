/** The channels that tell which agent tools are installed and signed in. */

/** Asks one provider's probe, by provider id. */
export const PROVIDERS_DETECT_CHANNEL = 'providers:detect';
export const CLAUDE_DETECT_CHANNEL = 'claude:detect';
export const CODEX_DETECT_CHANNEL = 'codex:detect';

/** Whether an agent tool is installed, and whether somebody is signed in to it. */
export interface ToolDetection {
  /** "detected" when both are there. */
  state: string;
  runtime: { found: boolean; path: string | null; version: string | null };
  account: {
    found: boolean;
    /** Claude's: where the sign-in was found, and its name. */
    source?: string | null;
    account?: string | null;
    /** Codex's. */
    email?: string | null;
    planType?: string | null;
  };
}
