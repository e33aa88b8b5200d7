import { createElement, type ReactNode, useEffect, useState } from 'react';

type Drawn<Props> = (props: Props) => ReactNode;

const all: (() => Promise<unknown>)[] = [];

/**
 * A component that the first screen can do without, by the name that its module gives it. Its code comes once that
 * screen stands, or when the component is drawn before.
 */
export function later<Name extends string, Props extends object>(
  load: () => Promise<Record<Name, Drawn<Props>>>,
  name: Name,
): Drawn<Props> {
  let loaded: Drawn<Props> | undefined;
  const fetch = async () => {
    loaded ??= (await load())[name];
    return loaded;
  };
  all.push(fetch);
  return function Later(props) {
    const [Component, setComponent] = useState(() => loaded);
    useEffect(() => {
      if (Component) return;
      fetch().then(
        (given) => setComponent(() => given),
        (failure) =>
          setComponent(() => {
            throw failure; // the sheet tells
          }),
      );
    }, [Component]);
    return Component && createElement(Component, props);
  };
}

/** So that nobody waits for it who goes there. */
export function loadTheRest(): void {
  for (const fetch of all) void fetch();
}
