/*
 * Shows the parts of the rail in their different states: the slip of who needs an answer, groups
 * of items, the start field and the meters. The items come from the shared samples, and all
 * handlers given here are empty, so a click opens nothing. AskedRail takes no props and stands
 * inside SampleDesk; keep that wrapper around it when moving it.
 */
import { AskedRail } from '../../asks/AskedRail';
import { Meter } from '../../components/rail/Meter';
import { RailGroup } from '../../components/rail/RailGroup';
import { RailItem } from '../../components/rail/RailItem';
import { StartField } from '../../components/rail/StartField';
import { SampleDesk } from '../SampleDesk';
import { Specimen } from '../Specimen';
import { idle, running } from '../samples';

/**
 * The counts 4 and 9 are written by hand and not taken from the lists, so they stay as they are
 * when the samples change. One running item is drawn as open by comparing its id with 'timetable',
 * so renaming that sample would leave none open. Idle items take their mark from state, and 'new'
 * also makes them unseen.
 */
export function RailSpecimens() {
  return (
    <>
      <Specimen label="Who needs you: a slip with answers in front">
        <div className="rail">
          <SampleDesk>
            <AskedRail />
          </SampleDesk>
        </div>
      </Specimen>
      <Specimen label="Groups: running, unseen, idle, open">
        <div className="rail">
          <RailGroup name="Running" count={4}>
            {running.map(({ id, title, about, meta }) => (
              <RailItem
                key={id}
                mark="run"
                title={title}
                about={about}
                meta={meta}
                isOpen={id === 'timetable'}
                onOpen={() => {}}
              />
            ))}
          </RailGroup>
          <RailGroup name="Idle" count={9}>
            {idle.map(({ id, title, state, meta }) => (
              <RailItem
                key={id}
                mark={state}
                title={title}
                meta={meta}
                isUnseen={state === 'new'}
                onOpen={() => {}}
              />
            ))}
          </RailGroup>
        </div>
      </Specimen>
      <Specimen label="Start field, with and without a draft; limits">
        <div className="rail">
          <StartField onOpen={() => {}} />
          <StartField draft="Let passengers change the language on the ticket page" onOpen={() => {}} />
          <div className="meters">
            <Meter name="Claude" percent={62} of="5 h" />
            <Meter name="Codex" percent={18} of="5 h" />
          </div>
        </div>
      </Specimen>
    </>
  );
}
