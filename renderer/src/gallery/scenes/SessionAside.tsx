/*
 * Fills the aside of a sample session according to the open tab: the landing panel beside the
 * diff, and a list of facts beside everything else. All the facts are literals, while the landing
 * panel keeps its own input, so nothing passes between the two.
 */
import { FileText, Image } from 'lucide-react';
import { Counts } from '../../components/basics/Counts';
import { Line } from '../../components/basics/Line';
import type { Place } from '../../frame/place';
import { SampleLanding } from '../sections/DiffSpecimens';

/**
 * A place without a tab, or on a tab such as 'logs', gets the facts too. Switching away from
 * 'diff' unmounts the landing panel, so a commit message typed there starts afresh next time.
 */
export function SessionAside({ place }: { place: Place }) {
  return place.tab === 'diff' ? <SampleLanding state={{ kind: 'ready' }} /> : <SessionFacts />;
}

/**
 * The totals are written by hand and have to be kept in step with the lines below them: 38 + 96 +
 * 12 + 9 makes 155 added, 21 + 0 + 4 + 2 makes 27 removed, over 4 files. In the same way “3 of 5”
 * counts the three lines marked done among the five of the plan.
 */
function SessionFacts() {
  return (
    <>
      <section>
        <h2 className="h4">
          Plan <span className="grow">3 of 5</span>
        </h2>
        <Line mark="done" isOver>
          Sign in the sender
        </Line>
        <Line mark="done" isOver>
          Keep the first time in the payload
        </Line>
        <Line mark="done" isOver>
          Fix the clock in the tests
        </Line>
        <Line mark="run" isCurrent>
          Store the time of each retry
        </Line>
        <Line mark="wait">Cover five attempts in a test</Line>
      </section>
      <section>
        <h2 className="h4">
          Changes <span className="grow">4 files</span>
          <span>
            <Counts added={155} removed={27} />
          </span>
        </h2>
        <Line meta={<Counts added={38} removed={21} />}>sender.ts</Line>
        <Line meta={<Counts added={96} removed={0} />}>sender.retry.test.ts</Line>
        <Line meta={<Counts added={12} removed={4} />}>sign.ts</Line>
        <Line meta={<Counts added={9} removed={2} />}>clock.ts</Line>
      </section>
      <section>
        <h2 className="h4">Documents</h2>
        <Line icon={FileText} meta="TASK-642">
          Idea spec
        </Line>
        <Line icon={Image} meta="4">
          Screenshots
        </Line>
      </section>
      <section>
        <h2 className="h4">Cost</h2>
        <dl className="kv">
          <dt>This session</dt>
          <dd>$1.84</dd>
          <dt>Tokens</dt>
          <dd>412k, 88% cached</dd>
          <dt>Working time</dt>
          <dd>26 min</dd>
        </dl>
      </section>
    </>
  );
}
