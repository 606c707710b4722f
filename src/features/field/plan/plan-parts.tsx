// What the three editors of the field plan share.
import { type ReactNode, useEffect, useState } from 'react';
import { formatBusinessMonth } from '#lib/calendar/index.ts';
import { monthKeyOf, shiftMonthKey } from '#lib/trade/field/calendar.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { Banner, Button, confirmLeave, IconButton, Row, Text } from '#ui/index.ts';
import styles from './plan.module.css';

/** Knows whether the editor on the screen has unsaved changes, and asks before a step that would drop them. */
export function useUnsaved() {
  const [dirty, setDirty] = useState(false);
  return { dirty, setDirty, leave: (step: () => void) => void confirmLeave(dirty, step) };
}

/**
 * `answer`, but its data stands still while there are unsaved changes to it: what somebody else saves meanwhile would
 * start the form anew and drop what was typed. `subject` is the month or the day that it belongs to.
 */
export function useSteadyAnswer<Answer extends { data: unknown }>(answer: Answer, subject: string, dirty: boolean) {
  const { data } = answer;
  const [held, hold] = useState({ subject, data });
  const isHeld = dirty && held.subject === subject;
  if (!isHeld && (held.subject !== subject || held.data !== data)) hold({ subject, data });
  return isHeld ? { ...answer, data: held.data } : answer;
}

export interface EditorProps {
  storeId: string;
  unsaved: ReturnType<typeof useUnsaved>;
}

export interface MonthProps {
  month: string;
  onMonth(month: string): void;
}

export const MonthStepper = ({ month, onMonth }: MonthProps) => (
  <Row gap="sm">
    <IconButton icon="chevron-back" label="Previous month" onPress={() => onMonth(shiftMonthKey(month, -1))} />
    <Text as="h2" variant="md" weight="bold" align="center" className={styles.month}>
      {formatBusinessMonth(month)}
    </Text>
    <IconButton icon="chevron-forward" label="Next month" onPress={() => onMonth(shiftMonthKey(month, 1))} />
  </Row>
);

interface PlanFormProps {
  form: { busy: boolean; dirty: boolean; submit(): unknown };
  unsaved: EditorProps['unsaved'];
  saveTitle: string;
  /** Of a plan for a month. One that is over is shown, but stays as it was. */
  month?: string;
  children: ReactNode;
}

export function PlanForm({ form, unsaved: { setDirty }, saveTitle, month, children }: PlanFormProps) {
  const isOver = month !== undefined && month < monthKeyOf();
  const { isOnline } = useNetworkStatus();
  const { dirty, busy } = form;
  useEffect(() => {
    setDirty(dirty);
    return () => setDirty(false);
  }, [dirty, setDirty]);
  return (
    <form
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        form.submit();
      }}
    >
      <fieldset className={styles.fields} disabled={!isOnline || busy || isOver}>
        {isOver && <Banner>{formatBusinessMonth(month)} is over, so its targets stay as they were.</Banner>}
        {children}
        <div className={styles.save} data-dirty={dirty}>
          <Text variant="sm" tone="muted">
            {dirty && 'Unsaved changes'}
          </Text>
          <Button type="submit" size="lg" title={saveTitle} loading={busy} disabled={!dirty} />
        </div>
      </fieldset>
    </form>
  );
}
