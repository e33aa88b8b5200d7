/*
 * Turns the codes of refusals, and of requests that changed nothing, into sentences for the
 * person. Both tables are records over the full union of codes, so a new code does not compile
 * until somebody decides here what it says. In `SENTENCES`, null is such a decision too: the
 * message that came with the refusal is shown, without the prefix in front. `refusalInWords`
 * therefore has three outcomes: a fixed sentence, the refusal's own message, or undefined for a
 * code the table does not hold. `NO_OP_SENTENCES` has no such detour, as each of its codes has a
 * fixed sentence.
 */
import type { RefusalReason } from '../../../main/src/orchestrator/rpc/refusalReasons';
import type { NoOpReason } from '../../../shared/types/noOp';

/** For refusals whose own message is written for the person. */
const ITS_OWN_WORDS = null;

/** What each kind of refusal means to a person. */
const SENTENCES: Record<RefusalReason, string | null> = {
  not_found: 'It is no longer there.',
  concurrency: 'It was changed meanwhile. Look at it again.',
  invalid_parent: 'It cannot stand under that epic.',
  invalid_lineage: 'It cannot belong to that idea.',
  idea_needs_epic: 'The idea has one task already. Several need an epic that holds them together.',
  invalid_dependency: 'A task cannot wait for itself.',
  dependency_cycle: 'Then each would wait for the other.',
  forbidden_stage: 'Cards come there by themselves, once an agent works on them.',
  active_runs: 'An agent works on it. Stop that first.',
  invalid_executor: 'Only a task can be given to somebody.',
  invalid_file: 'One of its files lies outside the project.',
  empty_title: 'It needs a title.',
  experiment_sandboxed: 'It belongs to an experiment that is not decided yet.',
  experiment_sweep_failed: 'Not everything of the experiment could be cleared away.',
  remote_only: 'Only another of your computers may do that.',
  ref_conflict: 'Another one already has this number.',

  run_not_found: 'Its run is no longer there.',
  wrong_project: 'It belongs to another project.',
  invalid_atype: 'There is no such kind of document.',
  already_committed: 'It is kept in the project already.',

  invalid_body: 'A comment needs some words.',
  invalid_anchor: 'The place of the comment cannot be found.',
  not_draft: 'The comment was sent already.',
  busy: 'The document is being revised. Wait until that is done.',
  no_comments: 'There is no comment to send.',
  invalid_transition: 'It went on meanwhile. Look at it again.',
  invalid_op: 'That cannot be done with comments.',

  invalid_status: 'It was settled meanwhile.',
  invalid_payload: 'That does not answer what was asked.',
  invalid_entity: 'What it speaks of is no longer there.',

  has_runs: 'Runs hang on it, so it has to stay. You can put it away.',
  already_exists: 'Another one is called that already.',
  reserved: 'It comes with Halvoran and has to stay.',
  not_built_in: 'Only the workflows that come with Halvoran can do that.',
  invalid_workflow: ITS_OWN_WORDS,

  not_reapable: 'Somebody works in it. Nothing was ended or deleted.',
  expired: 'That was more than a minute ago. Look again, then confirm.',
  stale: 'Something about it has changed. Look again, then confirm.',

  session_busy: ITS_OWN_WORDS,
  idea_busy: ITS_OWN_WORDS,
  invalid_launch: ITS_OWN_WORDS,

  empty_description: ITS_OWN_WORDS,
  empty_tools: ITS_OWN_WORDS,
  forbidden_tool: ITS_OWN_WORDS,
  invalid_mcp: ITS_OWN_WORDS,
  forbidden_writer_call: ITS_OWN_WORDS,
  frontmatter_in_body: ITS_OWN_WORDS,
  invalid_model: ITS_OWN_WORDS,
  invalid_runtime: ITS_OWN_WORDS,
  invalid_key: ITS_OWN_WORDS,
  reserved_key: ITS_OWN_WORDS,
  duplicate_key: ITS_OWN_WORDS,
  version_conflict: ITS_OWN_WORDS,

  tracker_failed: ITS_OWN_WORDS,
  tracker_key_refused: 'The tracker does not take this key.',
  tracker_workspace_unusable: ITS_OWN_WORDS,
  tracker_identity_mismatch: 'This key belongs to another workspace. Connect that one by itself.',
  tracker_connection_not_found: 'The connection is no longer there.',
  tracker_recovery_unavailable: 'Only a workspace on this computer can be replaced.',
  tracker_not_replaced: ITS_OWN_WORDS,
  tracker_credentials: 'There is no key or folder to ask the tracker with. Enter it again.',
  tracker_no_keychain: 'Your key needs a keychain, and this computer gives none. Unlock it, then try again.',
  tracker_revision_mismatch: 'The issue was changed meanwhile. Look at it again.',
  tracker_configuration: 'The connection has no source any more. Connect it again.',
  tracker_same_issue: 'Two things here cannot be the same issue.',

  viewer_disabled: 'Browser tabs are switched off. Settings have a switch for them.',
  tab_limit_reached: 'The session has as many browser tabs as it can have. Close one first.',
  rate_limited: 'Agents have just opened several tabs. Wait a minute.',
  tab_exists: 'That tab is open already.',
  tab_not_found: 'The tab is closed.',
  tab_crashed: 'The page has crashed. Load it again first.',
  tab_evicted: 'The page is not loaded. Load it again first.',
  no_history: 'There is no page in that direction.',
  no_window: 'The page cannot be shown now.',
  navigation_failed: 'The page was not loaded.',
  'invalid_arguments: url must be http(s)': 'Only addresses with http or https can be opened here.',
};

/** Undefined for a kind that is none of ours, such as that of a failed file access. */
export function refusalInWords(reason: string, message: string): string | undefined {
  // `reason` can be any string, so only the table's own keys count; a plain lookup of
  // 'constructor' would find an inherited function. After that, null leads to the message. Its
  // first word goes if a colon and a space end it: with `invalid_workflow`, 'WorkflowRegistry.x:
  // weight must be whole' becomes 'weight must be whole'. A message whose colon comes after
  // several words keeps them all, because the pattern allows no space before the colon. Where a
  // fixed sentence exists, the message is ignored: `already_exists` gives 'Another one is called
  // that already.' whatever the message says.
  if (!Object.hasOwn(SENTENCES, reason)) return undefined;
  // In front of its own words stands the code or the operation, which says more to us than to a person.
  return SENTENCES[reason as RefusalReason] ?? message.replace(/^\S+: /, '');
}

/** Why nothing happened, for an answer with `noOp`. */
export const NO_OP_SENTENCES: Record<NoOpReason, string> = {
  not_found: 'It is no longer there.',
  race: 'The run went on meanwhile. Look at it again.',
  terminal: 'The run is over.',
  blocked: 'The run waits for an answer of yours first.',
  execute_failed: 'The agent could not be started.',
  fanout_settled: 'All tasks of that step are done already.',
  integrated: 'The work on this task is part of the branch already.',
  no_batch: 'The run works on no sprint.',
  no_chain: 'The tasks of this run have no steps of their own.',
  no_session: 'Its agent has left nothing from which it could go on.',
  no_target_step: 'There is no step to go on from.',
  not_failed: 'The run has not failed.',
  not_idle: 'The agent is still at work.',
  not_live: 'The run does not stand open any more.',
  not_paused: 'The run is not paused.',
  not_pausable: 'The run cannot be paused now.',
  not_programmatic: 'An agent leads this run, so its steps cannot be chosen from outside.',
  not_retryable: 'Only a run that stopped can be tried again.',
  not_rewindable: 'The run cannot go back now.',
  not_sdk: 'The run works in a terminal. Stop it there.',
  not_switchable: 'The run cannot be handed over now.',
  parked: 'The run is just coming to rest. Try again in a moment.',
  target_not_prior: 'A run can only go back to an earlier step.',
  task_not_found: 'The task is no longer part of the run.',
  unknown_step: 'The run has no such step.',
};
