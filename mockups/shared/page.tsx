// A design page keeps one plain state record, changes it in place, and is drawn anew after every press and keystroke.
import type { ComponentType } from 'react';
import { createRoot } from 'react-dom/client';
import './base.css';

const root = createRoot(document.body.appendChild(document.createElement('div')));
let Page: ComponentType = () => null;
let toasts: { id: number; text: string; isError: boolean }[] = [];
let toastsShown = 0;

export function redraw(): void {
  root.render(
    <>
      <Page />
      <div className="toasts" role="status">
        {toasts.map(({ id, text, isError }) => (
          <p key={id} className={isError ? 'toast error' : 'toast'}>
            {text}
          </p>
        ))}
      </div>
    </>,
  );
}

export function mount(page: ComponentType): void {
  Page = page;
  redraw();
}

/** A page's way to say things. Unless they `pile` up, a message replaces the last. */
export function toaster(showMs: number, { pile = false } = {}) {
  return (text: string, isError = false): void => {
    const id = ++toastsShown;
    toasts = [...(pile ? toasts : []), { id, text, isError }];
    setTimeout(() => {
      toasts = toasts.filter((toast) => toast.id !== id);
      redraw();
    }, showMs);
  };
}

export function scrollToTop(): void {
  document.querySelector('main')?.scrollTo(0, 0);
}
