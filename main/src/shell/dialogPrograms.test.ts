/*
 * Runs `askDialogProgram` against small shell scripts that stand in for the Linux dialog programs.
 * Each one writes its arguments to a file, one per line, and the returned function reads them
 * back, so both the question and the answer can be checked.
 */
import { chmodSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../../test/builders';
import { askDialogProgram } from './dialogPrograms';

/** A dialog program on PATH that notes how it was asked and answers `script`. */
function dialogProgram(name: string, script: string): () => string[] {
  const folder = temporaryFolder();
  const asked = join(folder, 'asked');
  writeFileSync(join(folder, name), `#!/bin/sh\nprintf '%s\\n' "$@" > '${asked}'\n${script}\n`);
  chmodSync(join(folder, name), 0o755);
  // PATH holds only this folder, so the search finds this one program. The script needs only what
  // the shell has built in.
  vi.stubEnv('PATH', `${folder}`);
  return () => readFileSync(asked, 'utf8').trim().split('\n');
}

test.skipIf(process.platform !== 'linux')(
  'the dialog program of the system is asked, and its answer taken',
  async () => {
    const asked = dialogProgram('zenity', "echo '/work/my app'");
    const options = { title: '--help', defaultPath: '/work', properties: ['openDirectory' as const] };
    expect(await askDialogProgram(options)).toEqual({ canceled: false, filePaths: ['/work/my app'] });
    expect(asked()).toEqual(['--file-selection', '--directory', '--title=--help', '--filename=/work/']);

    // PATH no longer leads to zenity, so the search goes on to kdialog.
    dialogProgram('kdialog', 'exit 1');
    expect(await askDialogProgram(options)).toEqual({ canceled: true, filePaths: [] });

    vi.stubEnv('PATH', temporaryFolder());
    expect(await askDialogProgram(options)).toBeNull();
  },
);
