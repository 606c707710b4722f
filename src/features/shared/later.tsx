import { type ComponentType, useEffect, useEffectEvent, useState } from 'react';
import { loadPatiently } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { firstScreenStands } from '#platform/first-screen.ts';
import { showErrorToast } from '#platform/toast.ts';

const NOT_HERE = 'This part of the till is not on the device yet. It needs the network once.';

interface Code<Props> {
  load(): Promise<ComponentType<Props>>;
  Loaded?: ComponentType<Props>;
}

interface LaterOptions<Props> {
  /** A sale may need it: it comes as soon as the goods are on the screen. */
  sells?: boolean;
  /** Drawn in its place while it can't be had. One that was opened with an `onClose` says so, and closes. */
  Missing?: ComponentType<Props>;
}

const parts: { load(): Promise<unknown>; sells: boolean }[] = [];

interface PartProps<Props> extends Pick<LaterOptions<Props>, 'Missing'> {
  code: Code<Props>;
  props: Props;
}

function Part<Props extends object>({ code, props, Missing }: PartProps<Props>) {
  // Once it is here it comes up at once: the key that opens it may be followed by a digit.
  const [Component, setComponent] = useState(() => code.Loaded);
  const [isMissing, setMissing] = useState(false);
  const tellMissing = useEffectEvent(() => {
    setMissing(true);
    if (!('onClose' in props) || typeof props.onClose !== 'function') return;
    showErrorToast(NOT_HERE);
    props.onClose();
  });
  useEffect(() => {
    if (Component) return;
    let isCurrent = true;
    const load = () => code.load().then((Loaded) => isCurrent && setComponent(() => Loaded));
    load().catch(() => {
      if (!isCurrent) return;
      tellMissing();
      return attempt('[App] A part of the till did not load', () => loadPatiently(load));
    });
    return () => {
      isCurrent = false;
    };
  }, [code, Component]);
  const Shown = Component ?? (isMissing && Missing);
  return Shown && <Shown {...props} />;
}

function PartOnceShown<Props extends object>(part: PartProps<Props>) {
  const isShown = !('visible' in part.props) || part.props.visible === true;
  const [isWanted, setWanted] = useState(isShown);
  if (isShown && !isWanted) setWanted(true);
  // One that never came is asked for anew at the next opening.
  return (isShown || (isWanted && part.code.Loaded)) && <Part {...part} />;
}

/**
 * A part of the first screens that they can do without while they come up. Until its code is here it draws nothing, and
 * one that has a `visible` asks for it when it is first shown. Its file belongs into `scripts/code-splitting.ts`.
 */
export function later<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  { sells = false, Missing }: LaterOptions<Props> = {},
): ComponentType<Props> {
  const code: Code<Props> = {
    async load() {
      code.Loaded ??= await load();
      return code.Loaded;
    },
  };
  parts.push({ load: code.load, sells });
  return (props) => <PartOnceShown code={code} props={props} Missing={Missing} />;
}

/** For what may wait until the first screen stands. */
export function useIsAtWork(): boolean {
  const [isAtWork, setAtWork] = useState(false);
  useEffect(() => void firstScreenStands.then(() => setAtWork(true)), []);
  return isAtWork;
}

const loadAll = (wanted: typeof parts): Promise<unknown> =>
  Promise.all(wanted.map(({ load }) => attempt('[App] A part of the till did not load', () => loadPatiently(load))));

/** Small, and there within a second of the goods: a new till may lose its line before it has the rest. */
export const loadSaleParts = (): Promise<unknown> => loadAll(parts.filter(({ sells }) => sells));

/** Once a first screen stands: a till that loses its line from then on must lack nothing. */
export const loadLaterParts = (): Promise<unknown> => loadAll(parts);
