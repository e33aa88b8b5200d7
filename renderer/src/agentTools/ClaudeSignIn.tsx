/*
 * Leads a person through signing in to Claude, with the main process doing the work and holding
 * the state. `useSignIn` keeps that state in one query cache entry, which polling and the answers
 * to start, code and cancel all write to. The component only draws from it: a single button while
 * nothing is under way, otherwise the form with the address and the code.
 */
import './agentTools.css';
import { useQuery } from '@tanstack/react-query';
import { ExternalLink } from 'lucide-react';
import { type FormEvent, useEffect, useState } from 'react';
import type { ClaudeSignInState } from '../../../shared/types/claudeAuth';
import { Button } from '../components/basics/Button';
import { EntryError } from '../components/basics/EntryError';
import { Field } from '../components/basics/Field';
import { mainProcess, queries } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { attempt } from '../overlays/toastMessages';
import { toolQuery } from './agentTools';

const LOOK_AGAIN_MS = 400;

const stateQuery = queries.claudeAuth.getState.queryOptions();

/**
 * Any other phase, finished or failed, ends the polling and brings the first button back.
 */
const isUnderWay = ({ phase }: ClaudeSignInState) =>
  phase === 'starting' || phase === 'awaiting-code' || phase === 'verifying';

/** The sign-in as far as it has come, and its steps. */
function useSignIn() {
  const { data: state } = useQuery({
    ...stateQuery,
    // Undefined before the first answer and false once nothing is under way; both mean no polling.
    refetchInterval: ({ state: { data } }) => data && isUnderWay(data) && LOOK_AGAIN_MS,
  });
  const phase = state?.phase;
  // Depends on the phase alone, so a further answer with the same phase does not invalidate the
  // tool's query again.
  useEffect(() => {
    if (phase === 'succeeded') void queryClient.invalidateQueries(toolQuery('claude'));
  }, [phase]);
  // Shows a step's result without waiting for the next look, and a phase under way starts the
  // polling.
  const keep = (next: ClaudeSignInState) => queryClient.setQueryData(stateQuery.queryKey, next);
  return {
    state,
    // If the call fails, `keep` is not reached and the last known state stands.
    start: () => attempt(async () => keep(await mainProcess.claudeAuth.start.mutate())),
    submitCode: (code: string) =>
      attempt(async () => keep(await mainProcess.claudeAuth.submitCode.mutate({ code }))),
    cancel: () => attempt(async () => keep(await mainProcess.claudeAuth.cancel.mutate())),
  };
}

/** Signs the person's Claude in: an address to open, and the code that comes back from there. */
export function ClaudeSignIn() {
  const { state, start, submitCode, cancel } = useSignIn();
  const [code, setCode] = useState('');
  // Also the case before the state has first arrived, so the button is there from the start. An
  // error of the last try stands beside it.
  if (!state || !isUnderWay(state)) {
    return (
      <div className="sign-in">
        <Button isSmall onClick={() => start()}>
          Sign in
        </Button>
        {state?.error && <EntryError>{state.error}</EntryError>}
      </div>
    );
  }
  const submit = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Empties the field at once, yet `code` below is still what was entered: the new value comes
    // only with the next render.
    setCode('');
    void submitCode(code);
  };
  // The form stays while the code is being checked, but its button gives a reason to wait. Before
  // that, a code of nothing but spaces counts as none.
  const isVerifying = state.phase === 'verifying';
  return (
    <form className="sign-in open" onSubmit={submit}>
      <p>
        {state.authUrl ? (
          <>
            <a href={state.authUrl} target="_blank" rel="noreferrer">
              Sign in on Claude's page <ExternalLink aria-hidden />
            </a>
            , which may have opened already, and bring the code from there.
          </>
        ) : (
          'Claude Code is getting the address of its sign-in page.'
        )}
      </p>
      <div className="row-x">
        <Field
          label="Code from Claude's page"
          placeholder="Code"
          autoFocus
          type="password"
          autoComplete="off"
          className="grow"
          value={code}
          onChange={({ currentTarget }) => setCode(currentTarget.value)}
        />
        <Button
          type="submit"
          disabledBecause={
            isVerifying ? 'Claude is looking at the code.' : code.trim() ? undefined : 'Enter the code.'
          }
        >
          {isVerifying ? 'Signing in' : 'Sign in'}
        </Button>
        <Button look="bare" onClick={() => cancel()}>
          Cancel
        </Button>
      </div>
    </form>
  );
}
