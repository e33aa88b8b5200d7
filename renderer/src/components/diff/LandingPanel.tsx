/*
 * Lists the checks before a landing, then offers the ways to land, then whatever other endings the
 * caller passes in. `state` steers it: once landed, a plain line replaces the choices and the last
 * heading changes; while blocked or landing, the choices stay but both buttons carry a reason for
 * being disabled. The commit choice and the message live with the caller, who gets each change
 * through a callback and has them at hand when `onLand` is called without arguments.
 */
import type { ReactNode } from 'react';
import { Button } from '../basics/Button';
import { TextArea } from '../basics/Field';
import { Line } from '../basics/Line';
import type { MarkKind } from '../basics/Mark';
import { Segments } from '../basics/Segments';

/**
 * `text` also serves as the React key, so the checks of one panel need distinct texts; the other
 * fields go to `Line` as props.
 */
export interface LandingCheck {
  mark: MarkKind;
  label?: string;
  text: string;
  meta?: string;
}

export type LandingState =
  | { kind: 'ready' }
  /** Something must be done first. */
  | { kind: 'blocked'; because: string }
  | { kind: 'landing' }
  /** The time is known for what landed while one was here. */
  | { kind: 'landed'; at?: string };

interface LandingPanelProps {
  checks: readonly LandingCheck[];
  state: LandingState;
  /** The branch that receives the work. */
  target?: string;
  /** With the one that is still to be made of uncommitted files. */
  commitCount: number;
  hasUncommittedFiles: boolean;
  /**
   * The person can choose this only from two commits on; below that the value has no influence on
   * what is shown.
   */
  keepsCommits: boolean;
  onKeepCommits: (keepsCommits: boolean) => void;
  message: string;
  onWriteMessage: (message: string) => void;
  onLand: () => void;
  onOpenPullRequest: () => void;
  /** Ways to end the work without landing it. */
  children?: ReactNode;
}

/** What stands between a change and main, and the one button that lands it. */
export function LandingPanel(props: LandingPanelProps) {
  // The default for `target` serves the heading alone: `LandingChoices` gets the original props
  // and does not read it.
  const { checks, state, target = 'main', children } = props;
  return (
    <>
      {checks.length > 0 && (
        <section>
          <h2 className="h4">Before it lands</h2>
          {checks.map(({ text, ...line }) => (
            <Line key={text} {...line}>
              {text}
            </Line>
          ))}
        </section>
      )}
      <section>
        <h2 className="h4">Land on {target}</h2>
        {state.kind === 'landed' ? (
          <Line mark="done" meta={state.at}>
            Landed
          </Line>
        ) : (
          <LandingChoices {...props} />
        )}
      </section>
      {children && (
        <section>
          <h2 className="h4">{state.kind === 'landed' ? 'What is left to do' : 'Without landing'}</h2>
          <div className="others">{children}</div>
        </section>
      )}
    </>
  );
}

/**
 * Rendered for each state except `landed`. The choice of commits and the message can still be
 * edited while the buttons are disabled.
 */
function LandingChoices(props: LandingPanelProps) {
  const { state, commitCount, hasUncommittedFiles, keepsCommits, onKeepCommits } = props;
  const { message, onWriteMessage, onLand, onOpenPullRequest } = props;
  const isLanding = state.kind === 'landing';
  // One reason for both buttons, so a pull request cannot be opened while the work is landing or
  // blocked either. Undefined, for `ready`, leaves them usable.
  const disabledBecause = isLanding
    ? 'It is on its way.'
    : state.kind === 'blocked'
      ? state.because
      : undefined;
  // A message is asked for when a commit is still to be written: one made of several, or one made
  // of uncommitted files. Three finished commits that are kept need none; two finished ones plus
  // loose files count as 3 and need one for the third. A count below 2 asks as well, whatever
  // `keepsCommits` says, since the choice is hidden then.
  const needsMessage = commitCount < 2 || !keepsCommits || hasUncommittedFiles;
  return (
    <>
      {commitCount > 1 && (
        <Segments
          label="Commits"
          className="wide"
          options={[
            { id: 'one', label: 'One commit' },
            { id: 'all', label: `Keep ${commitCount} commits` },
          ]}
          value={keepsCommits ? 'all' : 'one'}
          onChange={(choice) => onKeepCommits(choice === 'all')}
        />
      )}
      {needsMessage && (
        <TextArea
          label="Commit message"
          rows={4}
          value={message}
          onChange={({ currentTarget }) => onWriteMessage(currentTarget.value)}
        />
      )}
      <Button
        look="main"
        className="wide"
        keys="mod+shift+l"
        disabledBecause={disabledBecause}
        onClick={onLand}
      >
        {isLanding ? 'Landing' : hasUncommittedFiles ? 'Commit and land' : 'Land'}
      </Button>
      <Button className="wide" disabledBecause={disabledBecause} onClick={onOpenPullRequest}>
        Open a pull request
      </Button>
    </>
  );
}
