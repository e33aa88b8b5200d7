/** The first message of every design session, whoever opens it. */
export const DESIGN_KICKOFF_PROMPT =
  'Begin the design session. Read the linked idea first. If it leaves meaningful design decisions open, ask me ' +
  'clarifying questions (one round) before designing; otherwise do your grounding pass and produce the first ' +
  'prototype and design-spec draft.';
