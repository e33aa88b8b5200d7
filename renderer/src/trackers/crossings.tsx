/*
 * Draws the choices of what a connection carries across as rows, mostly with segments and with one
 * plain switch. It holds no state: the current choices come in through `values`, and a click hands
 * `onChange` an object with just the changed field. The caller has to merge that into the whole
 * and pass it back down, or the row keeps showing the old choice.
 */
import { ArrowLeft, ArrowLeftRight, ArrowRight, CornerDownRight, type LucideIcon, Scale } from 'lucide-react';
import type { ReactNode } from 'react';
import {
  type ConnectionSummary,
  type DirectionMode,
  type GatedMode,
  PROVIDER_ARCHIVE,
  TRACKER_NAMES,
  type TrackerProvider,
} from '../../../shared/types/trackerSync';
import { Segments } from '../components/basics/Segments';
import { Switch } from '../components/basics/Switch';

export type Crossings = Pick<
  ConnectionSummary,
  | 'pullMode'
  | 'pushMode'
  | 'statusSyncMode'
  | 'contentSyncMode'
  | 'archiveSyncMode'
  | 'mirrorSubissues'
  | 'conflictMode'
>;

/** New ideas wait, because nobody expects to see them in the team's tracker at once. */
export const PROPOSED: Crossings = {
  pullMode: 'auto',
  pushMode: 'manual',
  statusSyncMode: 'auto',
  contentSyncMode: 'auto',
  archiveSyncMode: 'off',
  mirrorSubissues: true,
  conflictMode: 'manual',
};

const DIRECTION: readonly { id: DirectionMode; label: string }[] = [
  { id: 'auto', label: 'At once' },
  { id: 'manual', label: 'On sync' },
];
/**
 * Built on DIRECTION, so the first two choices read the same in both lists and a new label there
 * shows up here too.
 */
const GATED: readonly { id: GatedMode; label: string }[] = [...DIRECTION, { id: 'off', label: 'Off' }];

/**
 * The ids are those of DIRECTION, yet the question is another: not when something crosses, but who
 * decides when both sides changed. Hence the labels of their own.
 */
const RULES: readonly { id: DirectionMode; label: string }[] = [
  { id: 'auto', label: 'Their text, our column' },
  { id: 'manual', label: 'Ask me' },
];

interface CrossingsProps {
  provider: TrackerProvider;
  values: Crossings;
  onChange: (change: Partial<Crossings>) => void;
}

/** What goes across, and when. "On sync" waits for the person. */
export function CrossingSwitches({ provider, values, onChange }: CrossingsProps) {
  // `Field` ties the options to the type of the field they set, so a list with an id that the
  // field does not know will not compile. `mirrorSubissues` is left out because it is a boolean
  // and has a Switch instead of segments.
  const when = <Field extends keyof Omit<Crossings, 'mirrorSubissues'>>(
    label: string,
    icon: LucideIcon,
    field: Field,
    options: readonly { id: Crossings[Field]; label: string }[],
  ) => (
    <Row icon={icon} label={label}>
      <Segments
        label={label}
        options={options}
        value={values[field]}
        onChange={(mode) => onChange({ [field]: mode })}
      />
    </Row>
  );
  // The row for archiving is missing where PROVIDER_ARCHIVE says 'none', but `archiveSyncMode`
  // stays in `values` as it was.
  return (
    <div className="crossings">
      {when('New issues come here', ArrowLeft, 'pullMode', DIRECTION)}
      {when(`New ideas go to ${TRACKER_NAMES[provider]}`, ArrowRight, 'pushMode', DIRECTION)}
      {when('Columns', ArrowLeftRight, 'statusSyncMode', GATED)}
      {when('Titles and texts', ArrowRight, 'contentSyncMode', GATED)}
      {PROVIDER_ARCHIVE[provider] !== 'none' &&
        when('What you archive', ArrowRight, 'archiveSyncMode', GATED)}
      <Row icon={CornerDownRight} label="Tasks as sub-issues">
        <Switch
          label="Tasks as sub-issues"
          isOn={values.mirrorSubissues}
          onChange={(mirrorSubissues) => onChange({ mirrorSubissues })}
        />
      </Row>
      {when('If both changed it', Scale, 'conflictMode', RULES)}
    </div>
  );
}

function Row({ icon: Icon, label, children }: { icon: LucideIcon; label: string; children: ReactNode }) {
  return (
    <div className="lp">
      <span className="row-x">
        <Icon aria-hidden className="dim" />
        {label}
      </span>
      {children}
    </div>
  );
}
