/** An agent that has nothing but the text that a person has pasted. */
export function agentByBrief(brief: string) {
  // The brief must hold the token up to a closing quote and a "POST <base>/inbox"; if either is
  // missing, this throws at once.
  const token = /Bearer ([^"]+)/.exec(brief)![1]!;
  const [, base] = /POST (\S+)\/inbox/.exec(brief)!;
  let cursor = '0';
  const call = async (path: string, body?: object) => {
    const headers = { Authorization: `Bearer ${token}` };
    const init = body ? { method: 'POST', headers, body: JSON.stringify(body) } : { headers };
    const response = await fetch(`${base}${path}`, init);
    return { status: response.status, answer: (await response.json()) as never };
  };
  return {
    // `more` comes last, so a test can send the same id twice.
    say: (text: string, more: object = {}) => call('/inbox', { id: crypto.randomUUID(), text, ...more }),
    async read(): Promise<string[]> {
      const { answer } = await call(`/outbox?since_cursor=${cursor}`);
      const page = answer as { messages: { text: string }[]; cursor: string };
      // Moves on with each read, so the next one asks only for what came later.
      cursor = page.cursor;
      return page.messages.map(({ text }) => text);
    },
    call,
  };
}
