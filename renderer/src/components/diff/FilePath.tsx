import { PathText } from '../PathText';

/** The path of the open file. Where there is no room it loses its beginning, since its end says which file it is. */
export function FilePath({ path }: { path: string }) {
  return (
    <b className="cut path" title={path}>
      <PathText path={path} />
    </b>
  );
}
