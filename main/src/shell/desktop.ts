import { openOutside, openWebAddress } from '../utils/openOutside';
import type { BrowserHost } from './browserHost';
import { askDialogProgram } from './dialogPrograms';
import { drawMenu, drawMessageBox, drawOpenDialog } from './drawnDialogs';
import type { ShellWindow } from './window';

export interface OpenDialogOptions {
  title?: string;
  /** Where the dialog starts. */
  defaultPath?: string;
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'dontAddToRecent')[];
}

export interface OpenDialogAnswer {
  canceled: boolean;
  filePaths: string[];
}

export interface MessageBoxOptions {
  message: string;
  detail?: string;
  buttons: string[];
  /** The button that Enter presses; the first one when absent. */
  defaultId?: number;
  /** The answer when the box is closed without a choice; the last button when absent. */
  cancelId?: number;
}

export interface MenuItem {
  id: string;
  label: string;
  enabled?: boolean;
}

/** What lies outside the window: dialogs, menus, the clipboard, the user's browser and file manager. */
export interface Desktop {
  showOpenDialog(window: ShellWindow, options: OpenDialogOptions): Promise<OpenDialogAnswer>;
  /** Answers the index of the chosen button. Works before any window exists. */
  showMessageBox(window: ShellWindow | null, options: MessageBoxOptions): Promise<number>;
  /**
   * Opens a menu and answers the id of the chosen item, or null. Without a place it opens below what the pointer is on.
   */
  showContextMenu(
    window: ShellWindow,
    items: readonly (MenuItem | 'separator')[],
    place?: { x: number; y: number },
  ): Promise<string | null>;
  writeClipboardText(window: ShellWindow, text: string): Promise<void>;
  /** Opens an http or https address in the user's browser and refuses every other one. */
  openExternal(url: string): Promise<void>;
  openFolder(path: string): Promise<void>;
}

export class SystemDesktop implements Desktop {
  constructor(private readonly host: BrowserHost) {}

  async showOpenDialog(window: ShellWindow, options: OpenDialogOptions): Promise<OpenDialogAnswer> {
    const answer = this.host.isHeadless ? null : await askDialogProgram(options);
    return answer ?? drawOpenDialog((script) => window.page.mainFrame.executeJavaScript(script), options);
  }

  async showMessageBox(window: ShellWindow | null, options: MessageBoxOptions): Promise<number> {
    if (window) return drawMessageBox((script) => window.page.mainFrame.executeJavaScript(script), options);
    if (this.host.isSeen) return drawMessageBox((script) => this.host.askBeforeWindow(script), options);
    const answer = options.cancelId ?? options.buttons.length - 1;
    console.warn(`${options.message} Without a screen the answer is "${options.buttons[answer]}".`);
    return answer;
  }

  showContextMenu(
    window: ShellWindow,
    items: readonly (MenuItem | 'separator')[],
    place?: { x: number; y: number },
  ): Promise<string | null> {
    return drawMenu((script) => window.page.mainFrame.executeJavaScript(script), items, place);
  }

  async writeClipboardText(window: ShellWindow, text: string): Promise<void> {
    await window.page.mainFrame.executeJavaScript(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
  }

  async openExternal(url: string): Promise<void> {
    await openWebAddress(url);
  }

  async openFolder(path: string): Promise<void> {
    await openOutside(path);
  }
}
