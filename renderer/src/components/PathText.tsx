import { Fragment } from 'react';

/** A path whose names keep their order, whichever way each of them is read. */
export const PathText = ({ path }: { path: string }) => (
  <bdi dir="ltr">
    {path.split('/').map((name, index) => (
      // The names of one path keep their places.
      <Fragment key={index}>
        {index > 0 && '/'}
        <bdi dir="ltr">{name}</bdi>
      </Fragment>
    ))}
  </bdi>
);
