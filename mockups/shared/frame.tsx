// What stands around a page's screens: the list of steps, the top bar, the footer.
import type { ReactNode } from 'react';
import { Button, classes, Lines, Link } from './controls.tsx';

/**
 * One entry in the list of steps. The name doubles as the React key, so two steps can't share one.
 */
export interface Step {
  name: string;
  line: string;
  /** Where the steps stand side by side. */
  short?: string;
  /**
   * With a handler the step becomes a button; without one it is plain text that can't be pressed.
   */
  onPress?(): void;
}

/**
 * current counts from 0, while the number on each dot counts from 1: with current at 2, the first
 * two steps are done and the dot numbered 3 is the current one.
 */
export function SideBar(props: { subtitle?: string; steps: Step[]; current: number; children?: ReactNode }) {
  const { subtitle = 'Three quick steps', steps, current, children } = props;
  return (
    <aside className="side">
      <div className="side-title">
        <Lines title="Add a product" line={subtitle} />
      </div>
      <ol className="steps" aria-label="Product setup progress">
        {steps.map(({ name, line, short = name, onPress }, index) => {
          // Built once so that the pressable and the plain form of a step show the same content. A
          // step without a short name repeats its full name there.
          const content = (
            <>
              <span className="dot" data-number={index + 1} />
              <Lines title={name} line={line} />
              <b className="short">{short}</b>
            </>
          );
          return (
            <li key={name} className={classes(index < current && 'done')} aria-current={index === current && 'step'}>
              {onPress ? (
                <Button className="step" onPress={onPress}>
                  {content}
                </Button>
              ) : (
                <div className="step">{content}</div>
              )}
            </li>
          );
        })}
      </ol>
      <div className="side-foot stack">{children}</div>
    </aside>
  );
}

/**
 * Without back content the link is a bare arrow, so it gets a spoken label; given content names
 * the link itself. The next link is drawn only when next has a text, which is how the last step in
 * main.tsx goes without one.
 */
export function TopBar(props: { title: string; back?: ReactNode; next?: string; onBack?(): void; onNext?(): void }) {
  const { title, back, next, onBack, onNext } = props;
  return (
    <header className="top">
      <Link aria-label={back ? undefined : 'Go back'} onPress={onBack}>
        {back ?? '←'}
      </Link>
      <h1>{title}</h1>
      {next && <Link onPress={onNext}>{next}</Link>}
    </header>
  );
}

/**
 * percent runs from 0 to 100, the maximum given to the progress element.
 */
export const Progress = ({ percent, text }: { percent: number; text: string }) => (
  <div className="progress">
    <progress max={100} value={percent} aria-label="Progress" />
    <small>{text}</small>
  </div>
);

/** Hidden, not dropped, so that a screen keeps what was typed into it. */
export const Screen = ({ shown, wide, children }: { shown: boolean; wide?: boolean; children: ReactNode }) => (
  <section className={classes('screen stack', wide && 'wide')} hidden={!shown}>
    {children}
  </section>
);

/**
 * line is shown only together with a title; without one, the footer holds just its children.
 */
export const Footer = ({ title, line, children }: { title?: string; line?: string; children: ReactNode }) => (
  <footer className="foot">
    {title && <Lines title={title} line={line} />}
    {children}
  </footer>
);

/**
 * Reports the dirty flag alone, so a caller with a more pressing message, such as a refused save,
 * must choose that first.
 */
export const saveState = (dirty: boolean): string => (dirty ? 'Unsaved changes' : 'All changes saved');

export const Done = ({ title, line }: { title: string; line: string }) => (
  <div className="finished">
    <span className="tick">✓</span>
    <h2>{title}</h2>
    <p className="muted">{line}</p>
  </div>
);

export const readyLine = (name: string): string =>
  `${name} is ready. Count stock in the units you set up — we convert to the smallest unit for you.`;
