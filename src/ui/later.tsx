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

type Needed =
  /** Any page may ask for it: it comes right behind the first picture. */
  | 'anywhere'
  /** A sale may need it: it comes as soon as the goods are on the screen. */
  | 'sale'
  | 'work';

interface LaterOptions<Props> {
  needed?: Needed;
  /** Drawn in its place while it can't be had. One that was opened with an `onClose` says so, and closes. */
  Missing?: ComponentType<Props>;
  /** Likewise, and already while it comes. */
  Coming?: ComponentType<Props>;
}

const parts: { load(): Promise<unknown>; needed: Needed }[] = [];

interface PartProps<Props> extends Pick<LaterOptions<Props>, 'Missing' | 'Coming'> {
  code: Code<Props>;
  props: Props;
}

function Part<Props extends object>({ code, props, Missing, Coming }: PartProps<Props>) {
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
  const Shown = Component ?? ((isMissing && Missing) || Coming);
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
  { needed = 'work', ...instead }: LaterOptions<Props> = {},
): ComponentType<Props> {
  const code: Code<Props> = {
    async load() {
      code.Loaded ??= await load();
      return code.Loaded;
    },
  };
  parts.push({ load: code.load, needed });
  return (props) => <PartOnceShown code={code} props={props} {...instead} />;
}

/** For what may wait until the first screen stands. */
export function useIsAtWork(): boolean {
  const [isAtWork, setAtWork] = useState(false);
  useEffect(() => void firstScreenStands.then(() => setAtWork(true)), []);
  return isAtWork;
}

const loadAll = (wanted: typeof parts): Promise<unknown> =>
  Promise.all(wanted.map(({ load }) => attempt('[App] A part of the till did not load', () => loadPatiently(load))));

const loadNeeded = (when: Needed): Promise<unknown> => loadAll(parts.filter(({ needed }) => needed === when));

/** Questions and notices. */
export const loadPartsOfAnyPage = (): Promise<unknown> => loadNeeded('anywhere');

/** Small, and there within a second of the goods: a new till may lose its line before it has the rest. */
export const loadSaleParts = (): Promise<unknown> => loadNeeded('sale');

/** Once a first screen stands: a till that loses its line from then on must lack nothing. */
export const loadLaterParts = (): Promise<unknown> => loadAll(parts);
