import { type ComponentType, lazy, Suspense, useEffect, useState } from 'react';
import { loadPatiently } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { firstScreenStands } from '#platform/first-screen.ts';
import { showErrorToast } from '#platform/toast.ts';

interface Code<Props> {
  Awaited: ComponentType<Props>;
  Loaded?: ComponentType<Props>;
}

const parts: (() => Promise<unknown>)[] = [];

function Missing(): null {
  useEffect(() => showErrorToast('This part of the till is not on the device yet. It needs the network once.'), []);
  return null;
}

function Part<Props extends object>({ code, props }: { code: Code<Props>; props: Props }) {
  // Once it is here it comes up at once: the key that opens it may be followed by a digit.
  const [Component] = useState(() => code.Loaded ?? code.Awaited);
  return (
    <Suspense>
      <Component {...props} />
    </Suspense>
  );
}

function PartOnceShown<Props extends object>({ code, props }: { code: Code<Props>; props: Props }) {
  const isShown = !('visible' in props) || props.visible === true;
  const [isWanted, setWanted] = useState(isShown);
  if (isShown && !isWanted) setWanted(true);
  return isWanted && <Part code={code} props={props} />;
}

/**
 * A part of the first screens that they can do without while they come up. Until its code is here it draws nothing, and
 * one that has a `visible` asks for it when it is first shown. Its file belongs into `scripts/code-splitting.ts`.
 */
export function later<Props extends object>(load: () => Promise<ComponentType<Props>>): ComponentType<Props> {
  const fetchPart = async () => {
    code.Loaded ??= await loadPatiently(load);
    return { default: code.Loaded };
  };
  const code: Code<Props> = {
    Awaited: lazy<ComponentType<Props>>(() => fetchPart().catch(() => ({ default: Missing }))),
  };
  parts.push(fetchPart);
  return (props) => <PartOnceShown code={code} props={props} />;
}

/** For what may wait until the first screen stands. */
export function useIsAtWork(): boolean {
  const [isAtWork, setAtWork] = useState(false);
  useEffect(() => void firstScreenStands.then(() => setAtWork(true)), []);
  return isAtWork;
}

/** Once a first screen stands: a till that loses its line from then on must lack nothing. */
export const loadLaterParts = (): Promise<unknown> =>
  Promise.all(parts.map((load) => attempt('[App] A part of the till did not load', load)));
