/*
 * Pins the graph part of the prompt to its exact text, with one definition that covers the
 * optional lines of a step, both forms of a human gate and both ways to get a limit for a fan-out.
 */
import { expect, test } from 'vitest';
import { renderCustomFlowPrompt } from './customFlowPrompt';

test('a workflow of the user’s own becomes a prompt with its whole graph', () => {
  // Three inner steps, which the prompt shows only as the count "3-step"; their ids do not appear.
  const inner = ['a', 'b', 'c'].map((id) => ({ id, agent: 'implement' }));
  const phase = { color: '#000000' };
  const prompt = renderCustomFlowPrompt({
    id: 'release',
    phases: [
      {
        ...phase,
        id: 'write',
        label: 'Write',
        steps: [
          {
            id: 'notes',
            name: 'Notes',
            agent: 'doc-writer',
            desc: 'From the log.',
            retries: 2,
            loopback: 'notes',
          },
          { id: 'spell', name: 'Spelling', agent: 'doc-writer', retries: 0, optional: true },
          { id: 'each', name: 'Each', agent: 'implement', fanOut: { over: 'tasks', inner } },
          { id: 'few', name: 'Few', agent: 'implement', fanOut: { over: 'pages', maxConcurrency: 2, inner } },
        ],
      },
      {
        ...phase,
        id: 'ship',
        label: 'Ship',
        steps: [
          { id: 'ask', name: 'Ask', agent: 'implement', human: true },
          { id: 'ask-again', name: 'Ask again', agent: 'human' },
        ],
      },
    ],
  });
  // The comparison starts at the separator, so the instructions before it can be reworded freely.
  // "spell" has retries of 0 and gets no line for them, "each" names no limit and gets 5, "few"
  // keeps its own 2.
  expect(prompt.slice(prompt.indexOf('\n\n---\n\n'))).toBe(`

---

# Workflow graph

## Write

- \`notes\` — Notes → delegate to \`halvoran-doc-writer\`
  From the log.
  - retries: 2
  - on failure → loop back to \`notes\`
- \`spell\` — Spelling → delegate to \`halvoran-doc-writer\`
  - optional
- \`each\` — Each → delegate to \`halvoran-implement\`
  - fans out over \`tasks\` — 3-step inner chain, at most 5 concurrent (see the appended fan-out execution instructions)
- \`few\` — Few → delegate to \`halvoran-implement\`
  - fans out over \`pages\` — 3-step inner chain, at most 2 concurrent (see the appended fan-out execution instructions)

## Ship

- \`ask\` — Ask → HUMAN GATE (AskUserQuestion)
- \`ask-again\` — Ask again → HUMAN GATE (AskUserQuestion)`);
});
