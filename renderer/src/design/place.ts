/** The tab of a design session that shows its page. */
export const PROTOTYPE_TAB = 'design:prototype';
