/** What the agent of a session asks on its own screen, whatever it is. */
export const screenAskId = (sessionId: string): string => `screen:${sessionId}`;
