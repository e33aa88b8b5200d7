/*
 * Draws a fixed page of four steps for the demonstration, without state or props. The button goes
 * through performShortcut with the same action name that it and the first step show as a key, so
 * click and key lead to one action. The demo feature loads this page on demand and finds it by the
 * name of its export, so renaming the component means changing that import too.
 */
import type { ReactNode } from 'react';
import { performShortcut } from '../actions/keyboard';
import { Button } from '../components/basics/Button';
import { AnswerKeys, Key } from '../components/basics/Key';
import { Sheet } from '../frame/Sheet';

/** What to try in a demonstration, with the keys that do it. */
export function DemoGuide() {
  return (
    <Sheet>
      <div className="demo-guide">
        <h1>See how it works, in a minute</h1>
        <p className="lead">
          This is a sample project with a scripted agent. Nothing you do here is sent anywhere, and the next
          start begins afresh.
        </p>
        <ol>
          <Step keys={<Key of="newSession" />}>
            <b>Start something new.</b> Write any wish, then press ⏎.
          </Step>
          <Step keys={<AnswerKeys count={2} />}>
            <b>Answer the agent.</b> Whoever needs you stands at the top left.
          </Step>
          <Step keys={<Key of="mod+shift+l" />}>
            <b>Read the change</b> in the Diff tab of the session.
          </Step>
          <Step keys={<Key of="mod+shift+l" />}>
            <b>Land it</b> with the same keys. Only then it reaches the main branch.
          </Step>
        </ol>
        <Button look="main" keys="newSession" onClick={() => performShortcut('newSession')}>
          Start something new
        </Button>
      </div>
    </Sheet>
  );
}

/**
 * The text takes the free width, which pushes the keys to the end of the row. Without keys, the
 * row is text alone.
 */
function Step({ keys, children }: { keys?: ReactNode; children: ReactNode }) {
  return (
    <li>
      <span className="grow">{children}</span>
      {keys}
    </li>
  );
}
