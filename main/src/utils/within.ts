/** Fails when the answer takes too long. What was asked goes on all the same. */
export function within<Answer>(timeoutMs: number, what: string, answer: Promise<Answer>): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(new Error(`${what} timed out after ${timeoutMs}ms`));
    const timer = setTimeout(giveUp, timeoutMs).unref();
    answer.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}
