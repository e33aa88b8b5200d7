/** Dialogs that the program draws in its own window, for systems without a dialog program, and its menus. */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import type { MenuItem, MessageBoxOptions, OpenDialogAnswer, OpenDialogOptions } from './desktop';

/** Runs a script in the page that shows the dialog, and answers its value. */
export type InPage = (script: string) => Promise<unknown>;

export async function drawMessageBox(inPage: InPage, options: MessageBoxOptions): Promise<number> {
  const { message, detail, buttons, defaultId = 0, cancelId = buttons.length - 1 } = options;
  const chosen = await draw<number>(inPage, {
    title: message,
    text: detail,
    buttons: buttons.map((label, index) => ({ label, answer: index, isDefault: index === defaultId })),
  });
  return chosen ?? cancelId;
}

export function drawMenu(
  inPage: InPage,
  items: readonly (MenuItem | 'separator')[],
  place?: { x: number; y: number },
): Promise<string | null> {
  const rows = items.map((item) =>
    item === 'separator' ? item : { label: item.label, answer: item.id, isDisabled: item.enabled === false },
  );
  return draw(inPage, { rows, isMenu: true, place });
}

type BrowsingStep = { open: string; isFinal?: boolean } | { take: string };

/** Walks through the folders of this machine until the user takes one, or a file in one. */
export async function drawOpenDialog(inPage: InPage, options: OpenDialogOptions): Promise<OpenDialogAnswer> {
  const wantsFolder = options.properties?.includes('openDirectory') ?? false;
  const title = options.title ?? (wantsFolder ? 'Choose a folder' : 'Choose a file');
  let folder = options.defaultPath ?? homedir();
  let refusal = '';
  for (;;) {
    const { folders, files } = readFolder(folder);
    // With the keyboard one goes on down to a repository, and takes that.
    const isAim = folders.length === 0 || existsSync(join(folder, '.git'));
    const step = await draw<BrowsingStep>(inPage, {
      title,
      text: refusal,
      field: { label: 'Path', value: folder },
      rows: [
        { label: '↑ The folder above', answer: { open: dirname(folder) } },
        ...folders.map((name, index) => ({
          label: `${name}/`,
          note: existsSync(join(folder, name, '.git')) ? 'repository' : undefined,
          answer: { open: join(folder, name) },
          hasFocus: index === 0 && !(wantsFolder && isAim),
        })),
        ...(wantsFolder ? [] : files.map((name) => ({ label: name, answer: { take: join(folder, name) } }))),
      ],
      buttons: [
        { label: 'Cancel', answer: null },
        ...(wantsFolder ? [{ label: 'Choose this folder', answer: { take: folder }, isDefault: true }] : []),
      ],
    });
    if (!step) return { canceled: true, filePaths: [] };
    if ('take' in step) return { canceled: false, filePaths: [step.take] };
    const wanted = resolve(folder, step.open.trim().replace(/^~(?=$|[\\/])/, homedir()));
    const kind = statSync(wanted, { throwIfNoEntry: false });
    refusal = kind ? '' : `There is nothing at ${wanted}.`;
    const isWanted = wantsFolder ? kind?.isDirectory() && step.isFinal : kind?.isFile();
    if (isWanted) return { canceled: false, filePaths: [wanted] };
    if (kind) folder = kind.isDirectory() ? wanted : dirname(wanted);
  }
}

function readFolder(folder: string): { folders: string[]; files: string[] } {
  try {
    const entries = readdirSync(folder, { withFileTypes: true }).filter(({ name }) => !name.startsWith('.'));
    const namesOf = (wanted: typeof entries) => wanted.map(({ name }) => name).sort();
    return {
      folders: namesOf(entries.filter((entry) => entry.isDirectory())),
      files: namesOf(entries.filter((entry) => entry.isFile())),
    };
  } catch {
    return { folders: [], files: [] }; // not ours to read; the user can go back up
  }
}

interface Choice {
  label: string;
  /** Stands behind it. */
  note?: string;
  answer: unknown;
  isDefault?: boolean;
  /** Has the focus at first, before a default choice below it. */
  hasFocus?: boolean;
  isDisabled?: boolean;
}

interface DrawnDialog {
  title?: string;
  text?: string;
  /** What is typed there is answered as what to open: with Enter, and as the final choice with the default one. */
  field?: { label: string; value: string };
  /** Choices one below the other. */
  rows?: (Choice | 'separator')[];
  buttons?: Choice[];
  /** Opens at the place, or else below what the pointer is on. */
  isMenu?: boolean;
  place?: { x: number; y: number };
}

/** Answers what was chosen, or null when the dialog was left. */
async function draw<Answer>(inPage: InPage, dialog: DrawnDialog): Promise<Answer | null> {
  return (await inPage(`(${showDialog})(${JSON.stringify(dialog)})`)) as Answer | null;
}

/** Sent to the page as text, so it uses nothing from outside itself. */
function showDialog({
  title,
  text,
  field,
  rows = [],
  buttons = [],
  isMenu,
  place,
}: DrawnDialog): Promise<unknown> {
  return new Promise((resolve) => {
    const add = (parent: Element, name: string, content: string, style: string) => {
      const element = document.createElement(name);
      element.textContent = content;
      element.style.cssText = style;
      return parent.appendChild(element);
    };
    const dialog = add(
      document.body,
      'dialog',
      '',
      'padding:16px;border:1px solid var(--edge,gray);border-radius:7px;background:var(--card,Canvas);' +
        'color:var(--ink,CanvasText);font:13px/18px var(--font-ui,system-ui);max-width:34rem;' +
        'min-width:min(26rem,90vw);pointer-events:auto;', // the page may have switched them off around a dialog of its own
    ) as HTMLDialogElement;
    const end = (answer: unknown) => {
      dialog.remove();
      resolve(answer);
    };
    let input: HTMLInputElement | undefined;
    // The page's own classes, in the window that has them.
    const addChoice = (parent: Element, choice: Choice, look: string, style = '') => {
      const button = add(parent, 'button', choice.label, style) as HTMLButtonElement;
      button.className = look;
      button.autofocus = choice.hasFocus ?? choice.isDefault ?? false;
      button.disabled = choice.isDisabled ?? false;
      if (choice.note) add(button, 'small', choice.note, 'margin-left:8px;color:var(--ink-3,gray)');
      button.onclick = () => {
        const typed = choice.isDefault && input?.value !== field?.value ? input?.value : undefined;
        end(typed === undefined ? choice.answer : { open: typed, isFinal: true });
      };
    };

    if (title) add(dialog, 'strong', title, 'font-size:1.1em');
    if (text) add(dialog, 'p', text, 'white-space:pre-line;overflow-wrap:anywhere;margin:4px 0 10px');
    if (field) {
      const path = add(
        dialog,
        'input',
        '',
        'display:block;box-sizing:border-box;width:100%;margin:8px 0;padding:5px 8px;color:inherit;' +
          'font:12px/18px var(--font-code,monospace);background:var(--sheet,Field);' +
          'border:1px solid var(--edge,gray);border-radius:5px',
      ) as HTMLInputElement;
      path.ariaLabel = field.label;
      path.value = field.value;
      path.onkeydown = (event) => {
        if (event.key === 'Enter' && !event.isComposing) end({ open: path.value });
        if (event.key !== 'Escape') event.stopPropagation();
      };
      input = path;
    }
    const list = add(dialog, 'div', '', 'max-height:20rem;overflow:auto');
    for (const row of rows) {
      if (row === 'separator')
        add(list, 'hr', '', 'margin:4px 0;border:0;border-top:1px solid var(--rule,gray)');
      else addChoice(list, row, 'hit', 'display:block;width:100%;text-align:left;border:0;color:inherit');
    }
    const foot = add(dialog, 'div', '', 'display:flex;justify-content:flex-end;gap:8px;margin-top:10px');
    for (const button of buttons) addChoice(foot, button, button.isDefault ? 'btn main' : 'btn');
    if (buttons.length === 0) foot.remove();

    if (isMenu) {
      dialog.className = 'system-menu';
      // The innermost element under the pointer is the last of those it hovers over.
      const hovered = place ? undefined : [...document.querySelectorAll(':hover')].at(-1);
      const { left = place?.x ?? 8, bottom = place?.y ?? 8 } = hovered?.getBoundingClientRect() ?? {};
      dialog.style.cssText += `margin:0;left:${left}px;top:${bottom}px;padding:4px;min-width:12rem`;
      dialog.onclick = ({ target }) => target === dialog && end(null);
    }
    // Arrows go from choice to choice, a letter to the next one that begins with it.
    dialog.onkeydown = (event) => {
      const { key, ctrlKey, altKey, metaKey } = event;
      if (key === '/' || key === '~') return input?.select(); // a path is being typed
      const choices = [...dialog.querySelectorAll<HTMLButtonElement>('button:enabled')];
      const at = choices.findIndex((choice) => choice === document.activeElement) + 1;
      const others = [...choices.slice(at), ...choices.slice(0, at)];
      const beginsWithKey = ({ textContent }: Node) =>
        textContent?.toLowerCase().startsWith(key.toLowerCase());
      const next =
        key === 'ArrowDown'
          ? others[0]
          : key === 'ArrowUp'
            ? others.at(-2)
            : key.length === 1 && !ctrlKey && !altKey && !metaKey && others.find(beginsWithKey);
      if (!next) return;
      event.preventDefault();
      next.focus();
    };
    dialog.ariaLabel = title ?? 'Menu';
    dialog.oncancel = () => end(null);
    dialog.showModal();
    if (!place) return;
    const { right, bottom } = dialog.getBoundingClientRect();
    const [tooFarRight, tooLow] = [right + 8 - innerWidth, bottom + 8 - innerHeight];
    dialog.style.translate = `${-Math.max(0, tooFarRight)}px ${-Math.max(0, tooLow)}px`;
  });
}
