import { existsSync } from 'node:fs';
import { cp, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { extname, join } from 'node:path';
import { conversationFolderOf, realPathOf } from '../../utils/conversationFolder';

/**
 * Some agents find a conversation only by the folder in which it was held. What was said there last counts: an earlier
 * copy may be left from before the folder was moved away and back, or from a copying that was cut off.
 */
export async function takeConversationsAlong(from: string, to: string): Promise<void> {
  const [earlier, now] = [conversationFolderOf(from), conversationFolderOf(to)];
  // Agents may have worked at the new place already, and what they noted there is newer.
  const filter = (file: string, copy: string) => extname(file) !== '.md' || !existsSync(copy);
  if (earlier !== now && existsSync(earlier)) await cp(earlier, now, { recursive: true, filter });
  await takePiAlong(realPathOf(from), realPathOf(to));
}

/** pi goes on where the first line of a conversation says. */
async function takePiAlong(from: string, to: string): Promise<void> {
  const [earlier, now] = [piFolderOf(from), piFolderOf(to)];
  if (from === to || !existsSync(earlier)) return;
  await mkdir(now, { recursive: true });
  for (const file of (await readdir(earlier)).filter((name) => name.endsWith('.jsonl'))) {
    const text = await readFile(join(earlier, file), 'utf8');
    await writeFile(
      join(now, file),
      text.replace(JSON.stringify(from), () => JSON.stringify(to)),
    );
  }
}

/** As pi names it. */
export const piFolderOf = (path: string): string =>
  join(homedir(), '.pi/agent/sessions', `--${path.replace(/^[/\\]/, '').replace(/[/\\:]/g, '-')}--`);
