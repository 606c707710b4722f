import { clamp } from '#lib/values.ts';

const HORIZONTAL_DRAG_THRESHOLD_PX = 6;
/** By `WheelEvent.deltaMode`: pixels, lines, pages. */
const WHEEL_UNIT_PX = [1, 16, 800];

/** As the ref of a strip without a scroll bar: the wheel and a dragging mouse or pen move it. A finger scrolls it natively. */
export const pointerScrollRef = (strip: HTMLElement | null) => (strip ? attachPointerScroll(strip) : undefined);

function attachPointerScroll(strip: HTMLElement): () => void {
  const listeners = new AbortController();
  const options = { signal: listeners.signal, capture: true, passive: false };
  let drag: { pointerId: number; x: number; offset: number } | null = null;
  let dragged = false;

  function onWheel(event: WheelEvent) {
    if (event.ctrlKey || Math.abs(event.deltaX) > Math.abs(event.deltaY)) return;
    const delta = event.deltaY * (WHEEL_UNIT_PX[event.deltaMode] ?? 1);
    const next = clamp(strip.scrollLeft + delta, 0, strip.scrollWidth - strip.clientWidth);
    // At its end the strip leaves the wheel to the page. Zoomed, it stops a fraction short of that end.
    if (Math.abs(next - strip.scrollLeft) < 1) return;
    event.preventDefault();
    strip.scrollLeft = next;
  }

  function onPointerDown(event: PointerEvent) {
    dragged = false;
    if (event.pointerType === 'touch' || event.button !== 0 || strip.scrollWidth <= strip.clientWidth) return;
    drag = { pointerId: event.pointerId, x: event.clientX, offset: strip.scrollLeft };
  }

  function onPointerMove(event: PointerEvent) {
    if (drag?.pointerId !== event.pointerId) return;
    const distance = event.clientX - drag.x;
    if (!dragged) {
      if (Math.abs(distance) < HORIZONTAL_DRAG_THRESHOLD_PX) return;
      dragged = true;
      strip.toggleAttribute('data-dragging', true);
      strip.setPointerCapture(event.pointerId);
    }
    event.preventDefault();
    strip.scrollLeft = drag.offset - distance;
  }

  function onPointerEnd(event: PointerEvent) {
    if (drag?.pointerId !== event.pointerId) return;
    drag = null;
    strip.removeAttribute('data-dragging');
  }

  function swallowClickOfDrag(event: MouseEvent) {
    const fromKeyboard = event.detail === 0;
    if (!dragged || fromKeyboard) return;
    event.preventDefault();
    event.stopPropagation();
  }

  strip.addEventListener('wheel', onWheel, options);
  strip.addEventListener('pointerdown', onPointerDown, options);
  strip.addEventListener('pointermove', onPointerMove, options);
  strip.addEventListener('click', swallowClickOfDrag, options);
  window.addEventListener('pointerup', onPointerEnd, options);
  window.addEventListener('pointercancel', onPointerEnd, options);
  return () => listeners.abort();
}
