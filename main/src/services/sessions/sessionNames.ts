/** A display name from the first words of a prompt that say something. */
export function generateSessionNameFromPrompt(prompt: string): string {
  const words = prompt
    .toLowerCase()
    .replace(/[^a-z0-9\s]/g, ' ')
    .split(/\s+/)
    .filter((word) => word.length > 2)
    .slice(0, 3);
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ') || 'New Task';
}

export function generateWorktreeNameFromPrompt(prompt: string): string {
  return generateSessionNameFromPrompt(prompt)
    .toLowerCase()
    .replace(/[^a-z0-9\s-]/g, '')
    .replace(/\s+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 30);
}

/** What a person typed, as git takes it for the name of a branch. Keeps slashes. */
export function toBranchName(text: string): string {
  const parts = text
    .trim()
    .replace(/[^\p{L}\p{N}._/-]+/gu, '-')
    .split('/')
    .map((part) => part.replace(/\.{2,}/g, '.').replace(/^[.-]+|(?:[.-]|\.lock)+$/g, ''));
  return parts.filter(Boolean).join('/') || 'session';
}
