import { classes } from '../components/classes';
import { PathText } from '../components/PathText';
import type { FileNamesState } from './useFileNames';

/** Files whose name the person has begun to write. The text field keeps the focus and chooses with its keys. */
export function FileNames({ files, index, choose }: Pick<FileNamesState, 'files' | 'index' | 'choose'>) {
  if (files.length === 0) return null;
  return (
    <div className="menu names" role="listbox" aria-label="Files">
      {files.map(({ path }, at) => (
        <div
          key={path}
          role="option"
          aria-selected={at === index}
          className={classes('menu-item', at === index && 'on')}
          onPointerDown={(event) => event.preventDefault()}
          onClick={() => choose(path)}
        >
          <code className="cut">
            <PathText path={path} />
          </code>
        </div>
      ))}
    </div>
  );
}
