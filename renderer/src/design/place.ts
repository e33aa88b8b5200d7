/** The tab of a design session that shows its page. */
export const PROTOTYPE_TAB = 'design:prototype';

/** The approved design of an idea, or of the idea that an epic or a task comes from. */
export const APPROVED_VIEW = 'design';
