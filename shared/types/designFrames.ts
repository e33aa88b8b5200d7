/** What the page says to the frames in which a prototype is tried out and commented on, and hears from them. */
import type { ElementCommentAnchor } from './feedback';

/** Both ways: the page asks for the document as it is now, and the running prototype answers. */
export const DESIGN_CAPTURE_MESSAGE_TYPE = 'halvoran-design-capture';
/** From the frozen document: what a person points at. */
export const DESIGN_INSPECT_MESSAGE_TYPE = 'halvoran-design-inspect';
/** To the frozen document: which elements have comments. */
export const DESIGN_MARKS_MESSAGE_TYPE = 'halvoran-design-marks';

/** A comment in the frozen document. */
export interface DesignMark {
  id: string;
  /** Stands on its pin. */
  label: string;
  anchor: ElementCommentAnchor;
  /** Is being written, so its element has a ring around it. */
  isOpen: boolean;
}
