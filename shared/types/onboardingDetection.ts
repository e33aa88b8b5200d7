/** The channels that tell which agent tools are installed and signed in. */

/** Asks one provider's probe, by provider id. */
export const PROVIDERS_DETECT_CHANNEL = 'providers:detect';
export const CLAUDE_DETECT_CHANNEL = 'claude:detect';
export const CODEX_DETECT_CHANNEL = 'codex:detect';
