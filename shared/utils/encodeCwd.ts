/** The longest folder name that Claude Code makes from a path without shortening it. */
const LONGEST_PLAIN_NAME = 200;

/**
 * The folder under `~/.claude/projects` in which Claude Code keeps the sessions of a working directory.
 * The rule is Claude Code's own and must stay equal to it.
 */
export function encodeCwd(path: string): string {
  const name = path.replace(/[^a-zA-Z0-9]/g, '-');
  if (name.length <= LONGEST_PLAIN_NAME) return name;
  let hash = 0;
  for (let index = 0; index < path.length; index++) {
    hash = (Math.imul(hash, 31) + path.charCodeAt(index)) | 0;
  }
  return `${name.slice(0, LONGEST_PLAIN_NAME)}-${Math.abs(hash).toString(36)}`;
}
