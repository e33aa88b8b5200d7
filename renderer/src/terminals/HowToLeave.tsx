import { Key } from '../components/basics/Key';

/** A terminal takes most of the keys that the page shows elsewhere. */
export const HowToLeave = () => (
  <span className="dim wide-only">
    <Key of="f6">leaves it</Key>
  </span>
);
