/**
 * Dialogs that the program draws in its own window, for systems without a dialog program. Each function below
 * `inPage` runs in the page and is sent there as text, so it uses nothing from outside itself.
 */
import { readdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { MenuItem, MessageBoxOptions, OpenDialogAnswer, OpenDialogOptions } from './desktop';

/** Runs a script in the page that shows the dialog, and answers its value. */
export type InPage = (script: string) => Promise<unknown>;

export async function drawMessageBox(inPage: InPage, options: MessageBoxOptions): Promise<number> {
  const { message, detail = '', buttons, defaultId = 0, cancelId = buttons.length - 1 } = options;
  const chosen = await inPage(call(choose, { title: message, text: detail, buttons, defaultId }));
  return typeof chosen === 'number' ? chosen : cancelId;
}

export async function drawMenu(inPage: InPage, items: MenuItem[]): Promise<string | null> {
  const chosen = await inPage(call(chooseFromMenu, items));
  return typeof chosen === 'string' ? chosen : null;
}

/** Walks through the folders of this machine until the user takes one, or a file in one. */
export async function drawOpenDialog(inPage: InPage, options: OpenDialogOptions): Promise<OpenDialogAnswer> {
  const wantsFolder = options.properties?.includes('openDirectory') ?? false;
  const title = options.title ?? (wantsFolder ? 'Choose a folder' : 'Choose a file');
  let folder = options.defaultPath ?? homedir();
  for (;;) {
    const listing = { title, folder, wantsFolder, ...readFolder(folder) };
    const step = (await inPage(call(browseFolder, listing))) as { open?: string; take?: string } | null;
    if (step?.take !== undefined) return { canceled: false, filePaths: [join(folder, step.take)] };
    if (step?.open === undefined) return { canceled: true, filePaths: [] };
    folder = step.open === '..' ? dirname(folder) : join(folder, step.open);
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

/** The text that calls a page function with one value. */
function call<Value>(pageFunction: (value: Value) => unknown, value: Value): string {
  return `(${pageFunction})(${JSON.stringify(value)})`;
}

function choose(box: {
  title: string;
  text: string;
  buttons: string[];
  defaultId: number;
}): Promise<number | null> {
  return new Promise((resolve) => {
    const dialog = document.createElement('dialog');
    dialog.setAttribute('aria-label', box.title);
    dialog.style.cssText =
      'max-width:30rem;padding:20px;border:1px solid var(--edge,gray);border-radius:7px;' +
      'background:var(--card,Canvas);color:var(--ink,CanvasText);font:13px/18px var(--font-ui,system-ui)';
    const title = document.createElement('strong');
    title.textContent = box.title;
    const text = document.createElement('p');
    text.textContent = box.text;
    text.style.whiteSpace = 'pre-line';
    const buttons = document.createElement('div');
    buttons.style.cssText = 'display:flex;justify-content:flex-end;gap:8px;margin-top:16px';
    const end = (answer: number | null) => {
      dialog.remove();
      resolve(answer);
    };
    box.buttons.forEach((label, index) => {
      const button = document.createElement('button');
      button.textContent = label;
      button.autofocus = index === box.defaultId;
      button.onclick = () => end(index);
      buttons.append(button);
    });
    dialog.oncancel = () => end(null);
    dialog.append(title, text, buttons);
    document.body.append(dialog);
    dialog.showModal();
  });
}

function chooseFromMenu(items: { id: string; label: string; enabled?: boolean }[]): Promise<string | null> {
  return new Promise((resolve) => {
    // The element under the pointer is the last one of those it hovers over.
    const hovered = [...document.querySelectorAll(':hover')].at(-1)?.getBoundingClientRect();
    const menu = document.createElement('dialog');
    menu.setAttribute('role', 'menu');
    menu.style.cssText =
      `margin:0;left:${hovered?.left ?? 8}px;top:${hovered?.bottom ?? 8}px;padding:4px;` +
      'border:1px solid var(--edge,gray);border-radius:4px;background:var(--card,Canvas);' +
      'color:var(--ink,CanvasText);font:13px/18px var(--font-ui,system-ui)';
    const end = (answer: string | null) => {
      menu.remove();
      resolve(answer);
    };
    for (const item of items) {
      const entry = document.createElement('button');
      entry.setAttribute('role', 'menuitem');
      entry.textContent = item.label;
      entry.disabled = item.enabled === false;
      entry.style.cssText = 'display:block;width:100%;text-align:left;border:0;background:none;color:inherit';
      entry.onclick = () => end(item.id);
      menu.append(entry);
    }
    menu.oncancel = () => end(null);
    menu.onclick = (event) => event.target === menu && end(null);
    document.body.append(menu);
    menu.showModal();
  });
}

function browseFolder(listing: {
  title: string;
  folder: string;
  wantsFolder: boolean;
  folders: string[];
  files: string[];
}): Promise<{ open?: string; take?: string } | null> {
  return new Promise((resolve) => {
    const dialog = document.createElement('dialog');
    dialog.setAttribute('aria-label', listing.title);
    dialog.style.cssText =
      'width:34rem;padding:20px;border:1px solid var(--edge,gray);border-radius:7px;' +
      'background:var(--card,Canvas);color:var(--ink,CanvasText);font:13px/18px var(--font-ui,system-ui)';
    const end = (step: { open?: string; take?: string } | null) => {
      dialog.remove();
      resolve(step);
    };
    const title = document.createElement('strong');
    title.textContent = listing.title;
    const path = document.createElement('p');
    path.textContent = listing.folder;
    const list = document.createElement('div');
    list.style.cssText = 'max-height:20rem;overflow:auto;border:1px solid var(--rule,silver)';
    const addButton = (parent: HTMLElement, label: string, act: () => void, isWide = false) => {
      const button = document.createElement('button');
      button.textContent = label;
      if (isWide) {
        button.style.cssText =
          'display:block;width:100%;text-align:left;border:0;background:none;color:inherit;padding:3px 8px';
      }
      button.onclick = act;
      parent.append(button);
    };
    addButton(list, '..', () => end({ open: '..' }), true);
    for (const name of listing.folders) addButton(list, `${name}/`, () => end({ open: name }), true);
    if (!listing.wantsFolder) {
      for (const name of listing.files) addButton(list, name, () => end({ take: name }), true);
    }
    const buttons = document.createElement('div');
    buttons.style.cssText = 'display:flex;justify-content:flex-end;gap:8px;margin-top:16px';
    addButton(buttons, 'Cancel', () => end(null));
    if (listing.wantsFolder) addButton(buttons, 'Choose this folder', () => end({ take: '.' }));
    dialog.oncancel = () => end(null);
    dialog.append(title, path, list, buttons);
    document.body.append(dialog);
    dialog.showModal();
  });
}
