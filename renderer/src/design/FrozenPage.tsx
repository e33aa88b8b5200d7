/*
 * Shows a motionless copy of a document in an iframe and talks with that copy through window
 * messages. The query reads the document, takes out what acts with stillDocument, and uses the
 * answer of hostComment as the address of the frame. What the frame says is checked against the
 * schemas before it reaches the callbacks. The marks travel the other way, when the page reports
 * ready and whenever their content changes.
 */
import { useQuery } from '@tanstack/react-query';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { z } from 'zod';
import {
  DESIGN_INSPECT_MESSAGE_TYPE,
  DESIGN_MARKS_MESSAGE_TYPE,
  type DesignMark,
} from '../../../shared/types/designFrames';
import type { ElementRung } from '../../../shared/types/feedback';
import { Placeholder } from '../components/states/Placeholder';
import { requests } from '../data/requests';
import { stillDocument } from './capture';

const rung = z.object({
  tag: z.string().min(1),
  designId: z.string().nullable(),
  label: z.string().nullable(),
});
const said = z.discriminatedUnion('event', [
  z.object({ event: z.literal('ready') }),
  z.object({ event: z.literal('leave') }),
  z.object({ event: z.literal('hover') }),
  z.object({ event: z.literal('pick'), stack: z.array(rung).min(1) }),
  z.object({ event: z.literal('marked'), lostIds: z.array(z.string()) }),
]);
const message = z.object({ type: z.literal(DESIGN_INSPECT_MESSAGE_TYPE) }).and(said);

interface FrozenPageProps {
  runId: string;
  /** The document as it is to be commented on. */
  read: () => Promise<string>;
  marks: readonly DesignMark[];
  /** An element, and all that contains it, outwards. */
  onPick: (stack: ElementRung[]) => void;
  /** Those whose element is no longer on the page. */
  onLost: (ids: readonly string[]) => void;
  onLeave: () => void;
}

/** A prototype held still. What one points at becomes the place of a comment. */
export function FrozenPage({ runId, read, marks, onPick, onLost, onLeave }: FrozenPageProps) {
  // One id for each mount, as part of the query key. Rendering again keeps the copy, even with
  // another read function; only a new mount reads the document anew.
  const [id] = useState(() => crypto.randomUUID()); // it is as of now
  const query = useQuery({
    queryKey: ['frozenPage', runId, id],
    queryFn: async () => requests.designProtoServer.hostComment(runId, stillDocument(await read())),
    staleTime: Number.POSITIVE_INFINITY,
    gcTime: 0,
    retry: false,
  });
  const frame = useRef<HTMLIFrameElement>(null);
  // As text the marks compare by content, so a new array with equal marks does not post them
  // again.
  const marksInWords = JSON.stringify(marks);
  // The listener below is added once and would keep the callbacks of the first render. It reads
  // them from here, and the layout effect renews them after every render.
  const latest = useRef({ marksInWords, onPick, onLost, onLeave });
  useLayoutEffect(() => {
    latest.current = { marksInWords, onPick, onLost, onLeave };
  });

  useEffect(() => {
    const listen = ({ source, data }: MessageEvent) => {
      // A detached frame has a null contentWindow, and a message can have a null source. Without
      // the first test the two would count as equal.
      const heard = source && source === frame.current?.contentWindow ? message.safeParse(data) : undefined;
      if (!heard?.success) return;
      const { current } = latest;
      // A hover is valid but has no case, so nothing follows from it.
      switch (heard.data.event) {
        case 'ready':
          return showMarks(frame.current, current.marksInWords);
        case 'pick':
          return current.onPick(heard.data.stack);
        case 'marked':
          return current.onLost(heard.data.lostIds);
        case 'leave':
          return current.onLeave();
      }
    };
    addEventListener('message', listen);
    return () => removeEventListener('message', listen);
  }, []);
  // Does nothing while there is no frame yet; the ready message makes up for that.
  useEffect(() => showMarks(frame.current, marksInWords), [marksInWords]);

  if (!query.data) return <Placeholder what="The page" query={query} />;
  return <iframe ref={frame} className="prototype" title="Prototype, to comment on" src={query.data} />;
}

function showMarks(frame: HTMLIFrameElement | null, marksInWords: string): void {
  const marks: unknown = JSON.parse(marksInWords);
  frame?.contentWindow?.postMessage({ type: DESIGN_MARKS_MESSAGE_TYPE, marks }, '*');
}
