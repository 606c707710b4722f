import {
  createContext,
  type ReactNode,
  type RefObject,
  use,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';

type TryAgain = () => unknown;

interface Speaker {
  id: string;
  tryAgain: RefObject<TryAgain | undefined>;
}

/** Who on the page has the same thing to say. */
function createBoard() {
  const speakers = new Map<string, Speaker[]>();
  const listeners = new Set<() => void>();

  function change(text: string, next: Speaker[]): void {
    speakers.set(text, next);
    for (const listener of listeners) listener();
  }

  return {
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    join(text: string, speaker: Speaker) {
      change(text, [...(speakers.get(text) ?? []), speaker]);
      return () => change(text, speakers.get(text)?.filter((other) => other !== speaker) ?? []);
    },
    of: (text: string): readonly Speaker[] => speakers.get(text) ?? [],
  };
}

const Board = createContext<ReturnType<typeof createBoard> | undefined>(undefined);
const silence = () => () => {};

/** A page, or the dialog before it: in there, what stands in the way of several parts is said by the first alone. */
export function SaidOnce({ children, inFront }: { children?: ReactNode; inFront?: boolean }) {
  const around = use(Board);
  const [own] = useState(createBoard);
  return <Board value={inFront ? own : (around ?? own)}>{children}</Board>;
}

/** Whether it is this part that says `text`, and what tries all parts again that would say the same. */
export function useSaidOnce(text: string | undefined, retry?: TryAgain) {
  const board = use(Board);
  const id = useId();
  const tryAgain = useRef(retry);
  useLayoutEffect(() => {
    tryAgain.current = retry;
  });
  useLayoutEffect(() => (text ? board?.join(text, { id, tryAgain }) : undefined), [board, text, id]);
  const firstId = useSyncExternalStore(board?.subscribe ?? silence, () => text && board?.of(text)[0]?.id);

  return {
    saysIt: Boolean(text) && (!board || firstId === id),
    tryAgain() {
      if (!board || !text) return void retry?.();
      for (const speaker of board.of(text)) speaker.tryAgain.current?.();
    },
  };
}
