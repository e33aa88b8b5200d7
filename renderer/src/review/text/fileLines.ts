/** A file as lines to draw: what changed in it, or all of it. */

type LineKind = 'same' | 'added' | 'removed';

export interface FileLine {
  kind: LineKind;
  text: string;
  /** One letter for each character of the text, see colours.ts. Shorter than the text when its end is plain. */
  inks: string;
  oldNumber?: number;
  newNumber?: number;
}

/** Lines that stand together in the file. */
export interface Passage {
  /** What it is about: the name of a function, or nothing. */
  heading: string;
  /** How many unchanged lines the diff leaves out before it. */
  hiddenLines: number;
  lines: FileLine[];
}

export interface LinedFile {
  /** Before it was renamed. */
  earlierPath?: string;
  isBinary: boolean;
  passages: Passage[];
  /** Of a changed file: another one as soon as the file is changed again. */
  fingerprint?: string;
}
