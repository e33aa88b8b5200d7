import type { EventSource } from './events';
import type { ShellPage } from './page';

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type WindowEvents = {
  /** Once, after the page has painted for the first time. */
  readyToShow: [];
  moved: [];
  resized: [];
  /** Maximised, minimised, full screen, or back to normal. */
  stateChanged: [];
  closed: [];
};

export interface ShellWindow extends EventSource<WindowEvents> {
  readonly page: ShellPage;
  /** Rejects when the page cannot be loaded. */
  loadUrl(url: string): Promise<void>;
  show(): void;
  maximize(): void;
  restore(): void;
  focus(): void;
  close(): void;
  setTitle(title: string): void;
  isDestroyed(): boolean;
  isMaximized(): boolean;
  isMinimized(): boolean;
  isFullScreen(): boolean;
  getBounds(): Rectangle;
}
