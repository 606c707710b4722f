import type { ReactNode, SyntheticEvent } from 'react';
import { cx } from '../cx.ts';
import styles from './form-screen.module.css';
import { columnWidth, ScreenWrapper, StickyFooter } from './page.tsx';
import { PageHeader, type PageHeaderProps } from './page-header.tsx';
import { ScrollArea } from './scroll-area.tsx';
import { Grid } from './stack.tsx';

export const FORM_SCREEN_DEFAULT_MAX_WIDTH = 640;
export const FORM_SCREEN_SETTINGS_MAX_WIDTH = 720;
export const FORM_SCREEN_WIDE_MAX_WIDTH = 880;

interface FormScreenProps extends PageHeaderProps {
  children: ReactNode;
  maxWidth?: number;
  /** Inside a pane: no ground and no header of its own. */
  embedded?: boolean;
  scrollable?: boolean;
  /** In place of the usual header. */
  header?: ReactNode;
  footer?: ReactNode;
  /** Makes it a form: Enter in a field, or a button with `type="submit"`, calls this. */
  onSubmit?: () => void;
}

/** One column of questions, the answer at the bottom where the thumb is. */
export function FormScreenLayout(props: FormScreenProps) {
  const { children, maxWidth = FORM_SCREEN_DEFAULT_MAX_WIDTH, embedded, scrollable = true, ...rest } = props;
  const { header, footer, onSubmit, ...heading } = rest;

  function submit(event: SyntheticEvent) {
    // A form in a dialog opened from here reports here too.
    if (event.target !== event.currentTarget) return;
    event.preventDefault();
    onSubmit?.();
  }

  const Tag = onSubmit ? 'form' : 'div';
  const column = <div className={cx(styles.column, styles.questions, !scrollable && styles.fill)}>{children}</div>;
  const form = (
    <Tag
      className={styles.fill}
      style={columnWidth(maxWidth)}
      {...(onSubmit && { onSubmit: submit, noValidate: true })}
    >
      {!embedded && <div className={styles.column}>{header ?? <PageHeader keepSubtitle {...heading} />}</div>}
      {scrollable ? <ScrollArea>{column}</ScrollArea> : column}
      {footer && <StickyFooter>{footer}</StickyFooter>}
    </Tag>
  );
  return embedded ? form : <ScreenWrapper>{form}</ScreenWrapper>;
}

/** Fields that belong together, two side by side where they fit. */
export function FormGroup({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <fieldset className={styles.group}>
      {title && <legend className="eyebrow">{title}</legend>}
      <Grid min={290} align="start">
        {children}
      </Grid>
    </fieldset>
  );
}

/** Gives a field of a group the whole line. */
export const FormWide = ({ children }: { children: ReactNode }) => <div className={styles.wide}>{children}</div>;
