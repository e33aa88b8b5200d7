import { Value } from '../data/store';

/** Read out once: 'urgent' interrupts, for those who need the person; 'calm' waits for a pause. */
export const announcements = { urgent: new Value(''), calm: new Value('') };

export const announce = (text: string, manner: keyof typeof announcements = 'calm'): void =>
  announcements[manner].set(text);
