/** What the supervisor of a run can do once the person who talks to it agrees. */
import { isRecord } from '../../../../../shared/utils/isRecord';

export interface ActionOutcome {
  ok: boolean;
  /** Shown to the person. */
  message: string;
}

type Outcome = Promise<ActionOutcome>;
type GateOutcome = 'approve' | 'revise' | 'reject';

/** Each bound to the run of the session. */
export interface MonitorActions {
  /**
   * Takes its argument by position, as does switchToOrchestrated, while the other methods take one
   * object. That is why these two have their own `run` in the table instead of passAll.
   */
  retryStep(stepId?: string): Outcome;
  switchToOrchestrated(reason: string): Outcome;
  addTask(input: { title: string; body?: string; priority?: string }): Outcome;
  removeTask(input: { taskRef: string }): Outcome;
  editTask(input: { taskRef: string; title?: string; body?: string; priority?: string }): Outcome;
  skipStep(input: { stepId: string }): Outcome;
  unskipStep(input: { stepId: string }): Outcome;
  steerStep(input: { stepId: string; guidance: string; taskRef?: string }): Outcome;
  rewindToStep(input: { stepId: string }): Outcome;
  rewindLaneToStep(input: { taskRef: string; stepId: string }): Outcome;
  resolveReviewItem(input: { reviewItemId: string; outcome: GateOutcome; resolution?: string }): Outcome;
  fileNote(input: { title: string; body?: string }): Outcome;
}

/**
 * One row drives four things: the check of the model's answer, the line shown before confirmation,
 * the text for a failure and the list of kinds in the prompt. A field missing from both `needs`
 * and `mayCarry` is never copied by parseConverseAction, so the method would not receive it.
 */
interface ActionKind {
  needs: readonly string[];
  mayCarry: readonly string[];
  /** Absent for what runs at once: a person who asks for it has agreed already. */
  stageLine?: (fields: Record<string, string>) => string;
  /** What the person reads when it fails unexpectedly: "⚠ Adding the task failed unexpectedly." */
  failure: string;
  /**
   * Goes into the prompt through listActionKinds, so the model picks a kind by these words. A
   * change here changes its behaviour.
   */
  does: string;
  /**
   * Gives undefined when the run does not offer the method. runAction turns that into an ordinary
   * refusal.
   */
  run: (actions: Partial<MonitorActions>, fields: Record<string, string>) => Outcome | undefined;
}

/** The fields were checked against the row, so they are what the method takes. */
const passAll =
  (name: Exclude<keyof MonitorActions, 'retryStep' | 'switchToOrchestrated'>): ActionKind['run'] =>
  (actions, fields) =>
    (actions[name] as ((input: object) => Outcome) | undefined)?.(fields);

/**
 * `satisfies` checks each row against ActionKind while keeping the literal keys, from which
 * ActionKindName is derived. The order of the rows is also the order of the kinds in the schema
 * and the prompt.
 */
export const ACTION_KINDS = {
  retry_step: {
    needs: [],
    mayCarry: ['stepId'],
    failure: 'The retry action',
    does: 'run the named step of a failed or resting run again, or the step at which it failed',
    // Without a `stepId` the method receives undefined, and the step is then its own to find.
    run: (actions, { stepId }) => actions.retryStep?.(stepId),
  },
  switch_to_orchestrated: {
    needs: ['reason'],
    mayCarry: [],
    failure: 'The handover action',
    does: 'hand the run over to one interactive agent, which does what `reason` says and then the remaining steps',
    // parseConverseAction has already refused a missing or blank `reason`. The default serves
    // callers that build the fields themselves.
    run: (actions, { reason = '' }) => actions.switchToOrchestrated?.(reason),
  },
  add_task: {
    needs: ['title'],
    mayCarry: ['body', 'priority'],
    stageLine: ({ title }) => `Ready to add task "${title}".`,
    failure: 'Adding the task',
    does: 'add a task to the sprint of the run',
    run: passAll('addTask'),
  },
  remove_task: {
    needs: ['taskRef'],
    mayCarry: [],
    stageLine: ({ taskRef }) => `Ready to remove task ${taskRef}.`,
    failure: 'Removing the task',
    does: 'take a task out of the sprint',
    run: passAll('removeTask'),
  },
  edit_task: {
    needs: ['taskRef'],
    mayCarry: ['title', 'body', 'priority'],
    stageLine: ({ taskRef }) => `Ready to edit task ${taskRef}.`,
    failure: 'Editing the task',
    does: 'change title, text or priority of a task',
    run: passAll('editTask'),
  },
  skip_step: {
    needs: ['stepId'],
    mayCarry: [],
    stageLine: ({ stepId }) => `Ready to skip step ${stepId}.`,
    failure: 'Skipping the step',
    does: 'leave out a step',
    run: passAll('skipStep'),
  },
  unskip_step: {
    needs: ['stepId'],
    mayCarry: [],
    stageLine: ({ stepId }) => `Ready to un-skip step ${stepId}.`,
    failure: 'Un-skipping the step',
    does: 'do a step after all that was to be left out',
    run: passAll('unskipStep'),
  },
  steer_step: {
    needs: ['stepId', 'guidance'],
    mayCarry: ['taskRef'],
    stageLine: ({ stepId }) => `Ready to steer step ${stepId}.`,
    failure: 'Steering the step',
    does: 'tell the agent of a step something before it begins',
    run: passAll('steerStep'),
  },
  rewind_to_step: {
    needs: ['stepId'],
    mayCarry: [],
    stageLine: ({ stepId }) =>
      `Ready to rewind the run to step ${stepId} — current work will be stopped and every step from there on re-runs.`,
    failure: 'The rewind action',
    does: 'go back to an earlier step of the run',
    run: passAll('rewindToStep'),
  },
  rewind_lane_to_step: {
    needs: ['taskRef', 'stepId'],
    mayCarry: [],
    stageLine: ({ taskRef, stepId }) =>
      `Ready to rewind ${taskRef}'s lane to step ${stepId} — that lane's current agent will be stopped and it re-runs from there. Other lanes and the run keep going.`,
    failure: 'The lane rewind action',
    does: 'send one task of a sprint back to an earlier step of its own',
    run: passAll('rewindLaneToStep'),
  },
  resolve_review_item: {
    needs: ['reviewItemId', 'outcome'],
    mayCarry: ['resolution'],
    stageLine: ({ reviewItemId }) => `Ready to resolve review item ${reviewItemId}.`,
    failure: 'Resolving the review item',
    does: 'answer an item of the inbox: `outcome` is "approve", "revise" or "reject"',
    run: passAll('resolveReviewItem'),
  },
  file_note: {
    needs: ['title'],
    mayCarry: ['body'],
    stageLine: ({ title }) => `Ready to file a note titled "${title}".`,
    failure: 'Filing the note',
    does: 'put a note into the inbox',
    run: passAll('fileNote'),
  },
} as const satisfies Record<string, ActionKind>;

export type ActionKindName = keyof typeof ACTION_KINDS;

/**
 * When it comes from parseConverseAction, `fields` holds every needed field of the kind as
 * non-blank text, and an optional one only if it had text.
 */
export interface ConverseAction {
  kind: ActionKindName;
  fields: Record<string, string>;
}

export type ConverseControl = 'confirm' | 'cancel';

/**
 * parseConverseOutput sets `action` or `control` or neither, but never both.
 */
export interface ConverseOutput {
  reply: string;
  action?: ConverseAction;
  control?: ConverseControl;
}

const KIND_NAMES = Object.keys(ACTION_KINDS) as ActionKindName[];
const OUTCOMES = ['approve', 'revise', 'reject'];
const text = { type: 'string' } as const;

/**
 * One flat object serves all kinds, so the schema cannot say which fields a kind needs.
 * parseConverseAction checks that afterwards, which is why an answer that fits the schema can
 * still lose its action.
 */
export const MONITOR_CONVERSE_SCHEMA = {
  type: 'object',
  required: ['reply'],
  additionalProperties: false,
  properties: {
    reply: text,
    action: {
      type: 'object',
      required: ['kind'],
      additionalProperties: false,
      properties: {
        kind: { type: 'string', enum: [...KIND_NAMES, 'confirm', 'cancel'] },
        stepId: text,
        reason: text,
        title: text,
        body: text,
        priority: text,
        taskRef: text,
        guidance: text,
        reviewItemId: text,
        resolution: text,
        outcome: { type: 'string', enum: OUTCOMES },
      },
    },
  },
} as const;

/** An action that makes no sense is left out, and the person reads the reply alone. */
export function parseConverseOutput(structured: unknown): ConverseOutput {
  // An answer that is not an object gives an empty reply, not an exception. A reply that is not a
  // string is treated the same way, but its action is still read.
  if (!isRecord(structured)) return { reply: '' };
  const reply = typeof structured['reply'] === 'string' ? structured['reply'] : '';
  const raw = structured['action'];
  if (!isRecord(raw)) return { reply };
  // These two must be caught before parseConverseAction, which knows the rows of the table only
  // and would drop them. Other fields sent along are ignored.
  if (raw['kind'] === 'confirm' || raw['kind'] === 'cancel') return { reply, control: raw['kind'] };
  const action = parseConverseAction(raw);
  return action ? { reply, action } : { reply };
}

export function parseConverseAction(raw: Record<string, unknown>): ConverseAction | undefined {
  // Searching the list of names, not indexing the table with the model's text, keeps inherited
  // keys such as "constructor" from passing as a kind.
  const kind = KIND_NAMES.find((name) => name === raw['kind']);
  if (!kind) return undefined;
  // The annotation widens the literal tuples of the row to string lists. Without it
  // `needs.includes(name)` would not accept a plain string.
  const { needs, mayCarry }: ActionKind = ACTION_KINDS[kind];
  const fields: Record<string, string> = {};
  for (const name of [...needs, ...mayCarry]) {
    const value = raw[name];
    // Only an absent optional field is skipped. An absent needed one goes on to the type check
    // below and rejects the action.
    if (value === undefined && !needs.includes(name)) continue;
    // A wrong type rejects the whole action even in an optional field: `priority: 2` on "add_task"
    // yields no action at all.
    if (typeof value !== 'string') return undefined;
    // Blank text counts as absent, but other text is stored untrimmed. For "edit_task" with
    // taskRef "T1", title " " and body " x", the fields become taskRef "T1" and body " x", so the
    // blank title is not passed on as a change.
    if (value.trim()) fields[name] = value;
    else if (needs.includes(name)) return undefined;
  }
  // The loop above proves only that `outcome` is text. This check makes it one of the three values
  // that resolveReviewItem accepts, which passAll relies on because its cast hides the type.
  if ('outcome' in fields && !OUTCOMES.includes(fields['outcome']!)) return undefined;
  return { kind, fields };
}

/** Null for what runs at once. */
export function stageDescription({ kind, fields }: ConverseAction): string | null {
  const { stageLine }: ActionKind = ACTION_KINDS[kind];
  // Null tells the caller that nothing is to be staged, and it comes from the missing `stageLine`
  // of the row. A new row without one therefore runs without confirmation.
  return stageLine?.(fields) ?? null;
}

/**
 * Works for any kind because `failure` is a noun phrase that fits before "failed unexpectedly".
 */
export function actuationFailureFallback(kind: ActionKindName): string {
  return `⚠ ${ACTION_KINDS[kind].failure} failed unexpectedly.`;
}

const ACTION_UNAVAILABLE = 'That action is not available for this run.';

export async function runAction(
  actions: Partial<MonitorActions>,
  { kind, fields }: ConverseAction,
): Promise<ActionOutcome> {
  const { run }: ActionKind = ACTION_KINDS[kind];
  // Awaiting undefined gives undefined, so one `??` covers an action the run does not offer. A
  // rejected promise is not caught here and reaches the caller, for whom actuationFailureFallback
  // has a text.
  return (await run(actions, fields)) ?? { ok: false, message: ACTION_UNAVAILABLE };
}

export function listActionKinds(): string {
  return KIND_NAMES.map((name) => {
    const { needs, mayCarry, does }: ActionKind = ACTION_KINDS[name];
    // A question mark after the name marks an optional field. The row "steer_step" starts as -
    // "steer_step" with `stepId`, `guidance`, `taskRef`?: and then its `does` text.
    const fields = [...needs.map((field) => `\`${field}\``), ...mayCarry.map((field) => `\`${field}\`?`)];
    return `- "${name}"${fields.length > 0 ? ` with ${fields.join(', ')}` : ''}: ${does}`;
  }).join('\n');
}

/** How an answer looks, for the prompt. */
export function describeReturnShape(): string {
  // "confirm" and "cancel" have no row in the table, so they are added by hand here and in the
  // schema. Both places must name the same kinds.
  const kinds = [...KIND_NAMES, 'confirm', 'cancel'].map((name) => `"${name}"`).join(' | ');
  return `{ reply: string, action?: { kind: ${kinds}, …the fields relevant to the chosen kind } }`;
}
