/** The key of the text that waits in the start field. */
export const START_DRAFT = 'start';
