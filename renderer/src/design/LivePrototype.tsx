/*
 * Runs a prototype in an iframe, at the address that ensure gives for its run. Events of the run
 * either put a notice in place of the page or raise the count of starts. That count is part of
 * both the query key and the key of the iframe, so raising it asks for the address again and
 * builds a new frame. Meanwhile useServer counts who shows each run, and has the server stopped
 * after the last one has gone.
 */
import { useQuery } from '@tanstack/react-query';
import { type Ref, useEffect, useState } from 'react';
import type { FrameEndReason } from '../../../shared/types/designProtoServer';
import { Button } from '../components/basics/Button';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import { pushes, requests } from '../data/requests';
import { keepKeyboardInFrame } from './keepKeyboard';

interface LivePrototypeProps {
  runId: string;
  /** Another one loads the page again. */
  version: string;
  frame?: Ref<HTMLIFrameElement>;
}

const WHY: Record<FrameEndReason, string> = {
  cpu: 'It kept a processor busy without an end.',
  memory: 'It took more memory than a page may have.',
};

/** A page that an agent has made, at work: one can click in it as in any other. It reaches nothing outside. */
export function LivePrototype({ runId, version, frame }: LivePrototypeProps) {
  const [starts, setStarts] = useState(0);
  // Keeps the version that was stopped, not just the fact. If "a" was stopped and "b" arrives, the
  // comparison below fails and the page shows again without a reset.
  const [ended, setEnded] = useState<{ version: string; because: FrameEndReason }>();
  const query = useQuery({
    queryKey: ['prototypeAddress', runId, starts],
    queryFn: () => requests.designProtoServer.ensure(runId),
    gcTime: 0,
  });
  useEffect(
    () =>
      pushes.designProtoServer.onEvent((event) => {
        if (event.runId !== runId) return;
        if (event.kind === 'frame-terminated') setEnded({ version, because: event.reason });
        else setStarts((count) => count + 1);
      }),
    [runId, version],
  );
  useEffect(() => useServer(runId), [runId]);
  useEffect(keepKeyboardInFrame, []);

  if (ended?.version === version) {
    return (
      <Quiet title="The page was stopped" about={`${WHY[ended.because]} Nothing else was touched.`}>
        <Button
          onClick={() => {
            // Clearing the notice alone would bring back the old key; the higher count makes the
            // query ask for the server again.
            setEnded(undefined);
            setStarts((count) => count + 1);
          }}
        >
          Start it again
        </Button>
      </Quiet>
    );
  }
  if (!query.data) return <Placeholder what="The prototype" query={query} />;
  return (
    <iframe
      key={`${version} ${starts}`}
      ref={frame}
      className="prototype"
      title="Prototype"
      sandbox="allow-scripts allow-same-origin allow-forms"
      src={query.data}
    />
  );
}

const users = new Map<string, number>();

/** The last one to leave a prototype ends its server. */
function useServer(runId: string): () => void {
  users.set(runId, (users.get(runId) ?? 0) + 1);
  return () => {
    // Moving the only view goes 1, 0, 1: the timer then finds 1 and lets the server run. With two
    // views, the first to leave makes it 1, and nothing is stopped.
    const left = (users.get(runId) ?? 1) - 1;
    users.set(runId, left);
    // Whoever moves it on the screen comes back at once.
    setTimeout(() => users.get(runId) === 0 && void requests.designProtoServer.stop(runId), 1000);
  };
}
