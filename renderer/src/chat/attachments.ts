import { nameInPath } from '../components/words';

/** Files travel as paths at the end of a message, where agents read them and the page finds them again. */
const HEADING = '\n\nAttached files:\n';

export function withFiles(text: string, paths: readonly string[]): string {
  return paths.length > 0
    ? `${text.trim()}${HEADING}${paths.map((path) => `- ${path}`).join('\n')}`
    : text.trim();
}

export function splitMessage(message: string): { text: string; paths: string[] } {
  const at = message.lastIndexOf(HEADING);
  const lines = at < 0 ? [] : message.slice(at + HEADING.length).split('\n');
  if (lines.length === 0 || !lines.every((line) => line.startsWith('- ')))
    return { text: message, paths: [] };
  return { text: message.slice(0, at), paths: lines.map((line) => line.slice(2)) };
}

/** The made-up names of what was pasted. */
const PASTED = /^(?:text_)?\d{13}_\w{7}\.(\w+)$/;

export function fileNameOf(path: string): string {
  const name = nameInPath(path);
  const [, extension] = PASTED.exec(name) ?? [];
  if (!extension) return name;
  return extension === 'txt' ? 'pasted text' : 'pasted picture';
}
