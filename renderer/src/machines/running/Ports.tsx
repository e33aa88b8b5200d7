/*
 * Draws one list item for each port it is given, and nothing at all for an empty list.
 */
import type { TcpPortEntry } from '../../../../shared/types/systemSnapshot';
import { classes } from '../../components/classes';

/** Whether something answers at the ports that people usually develop on. */
export function Ports({ ports }: { ports: readonly TcpPortEntry[] }) {
  if (ports.length === 0) return null;
  // The mark has no text, so its aria-label tells a screen reader the state just before the
  // number.
  return (
    <ul className="ports" aria-label="Ports">
      {ports.map(({ port, label, isOpen }) => (
        <li key={port} title={`${label}: ${isOpen ? 'something answers' : 'nobody answers'}`}>
          <i className={classes(isOpen && 'open')} role="img" aria-label={isOpen ? 'In use:' : 'Free:'} />
          {port}
        </li>
      ))}
    </ul>
  );
}
