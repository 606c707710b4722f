import { type KeyboardEvent, type PointerEvent, useRef } from 'react';

const CLICK_DRIFT_PX = 4;
const DOUBLE_CLICK_MS = 350;
const KEY_STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

interface ResizeDrag {
  value: number;
  /** What a double click or Enter goes back to. */
  initial: number;
  perPixel: number;
  perKey: number;
  onMove(value: number): void;
  onSettle(value: number): void;
}

/** The events of a handle that is dragged sideways. Its owner keeps the value within bounds. */
export function useResizeDrag({ value, initial, perPixel, perKey, onMove, onSettle }: ResizeDrag) {
  const drag = useRef<{ x: number; value: number } | null>(null);
  const lastRelease = useRef(-Infinity);
  return {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return;
      // Or the drag would select the text that it passes over.
      event.preventDefault();
      event.currentTarget.setPointerCapture(event.pointerId);
      drag.current = { x: event.pageX, value };
    },
    onPointerMove({ pageX }: PointerEvent) {
      if (drag.current) onMove(drag.current.value + (pageX - drag.current.x) * perPixel);
    },
    onPointerUp({ pageX, timeStamp }: PointerEvent) {
      if (!drag.current) return;
      const travel = pageX - drag.current.x;
      const reset = Math.abs(travel) < CLICK_DRIFT_PX && timeStamp - lastRelease.current < DOUBLE_CLICK_MS;
      onSettle(reset ? initial : drag.current.value + travel * perPixel);
      lastRelease.current = reset ? -Infinity : timeStamp;
      drag.current = null;
    },
    onPointerCancel() {
      drag.current = null;
      onSettle(value);
    },
    onKeyDown({ key }: KeyboardEvent) {
      const by = KEY_STEPS[key];
      if (by) onSettle(value + by * perKey);
      else if (key === 'Enter') onSettle(initial);
    },
  };
}
