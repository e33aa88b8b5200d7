import type { ShellWindow } from './window';

export interface OpenDialogOptions {
  title?: string;
  /** Where the dialog starts. */
  defaultPath?: string;
  buttonLabel?: string;
  filters?: { name: string; extensions: string[] }[];
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'dontAddToRecent')[];
}

export interface OpenDialogAnswer {
  canceled: boolean;
  filePaths: string[];
}

export interface MessageBoxOptions {
  type?: 'info' | 'warning' | 'error' | 'question';
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** The button that Enter presses. */
  defaultId?: number;
  /** The answer when the box is closed without a choice. */
  cancelId?: number;
}

export interface MenuItem {
  id: string;
  label: string;
  enabled?: boolean;
}

/** What lies outside the window: dialogs, menus, the clipboard, the user's browser and file manager. */
export interface Desktop {
  showOpenDialog(window: ShellWindow | null, options: OpenDialogOptions): Promise<OpenDialogAnswer>;
  /** Answers the index of the chosen button. Works before any window exists. */
  showMessageBox(window: ShellWindow | null, options: MessageBoxOptions): Promise<number>;
  /** Opens a menu at the pointer and answers the id of the chosen item, or null. */
  showContextMenu(window: ShellWindow, items: MenuItem[]): Promise<string | null>;
  writeClipboardText(text: string): Promise<void>;
  /** Opens an http or https address in the user's browser and refuses every other one. */
  openExternal(url: string): Promise<void>;
  openFolder(path: string): Promise<void>;
  /** Opens a pane of the macOS system settings. */
  openSettingsPane(url: string): Promise<void>;
  /** Asks for the macOS Accessibility right; answers whether the program has it. */
  requestAccessibility(): Promise<boolean>;
}
