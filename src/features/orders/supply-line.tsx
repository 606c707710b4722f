/*
 * Keeps the quantities and reasons typed against order lines, and draws the row they are typed
 * into. The drafts sit in one store for the whole module, so components that call useSupplyDrafts
 * see the same ones until the app is reloaded. SupplyLine does not touch that store: values come
 * in as props and changes go out through onChange.
 */
import type { ReactNode } from 'react';
import { create } from 'zustand';
import { dotted } from '#lib/values.ts';
import { QuantityStepper, Row, Stack, Text, TextField } from '#ui/index.ts';
import styles from './queue.module.css';

/**
 * The margin absorbs floating-point error: 0.7 + 0.1 gives 0.7999999999999999, which must not
 * count as short of 0.8.
 */
export const isShortOf = (supplied: number, ordered: number): boolean => supplied + 1e-9 < ordered;

export interface SupplyDraft {
  quantity?: number;
  reason?: string;
}

const useDrafts = create<Record<string, SupplyDraft>>(() => ({}));

/** What has been typed against the lines of orders, and not recorded yet. It is still there on coming back to a page. */
export function useSupplyDrafts() {
  const drafts = useDrafts();
  return {
    // An untouched line gives an empty draft, so an undefined quantity can be told from a typed 0.
    of: (orderId: string, lineId: string): SupplyDraft => drafts[`${orderId}:${lineId}`] ?? {},
    change(orderId: string, lineId: string, changes: SupplyDraft): void {
      const key = `${orderId}:${lineId}`;
      // Zustand merges the top level, so the other lines stay. It does not merge deeper, so the
      // old draft is spread by hand, or typing a reason would wipe the quantity.
      useDrafts.setState((all) => ({ [key]: { ...all[key], ...changes } }));
    },
  };
}

export type SupplyDrafts = ReturnType<typeof useSupplyDrafts>;

interface SupplyLineProps {
  name: string;
  about: string;
  ordered: number;
  supplied: number;
  reason?: string | null;
  leading?: ReactNode;
  /** Stands in place of the stepper once the line can't be changed. */
  outcome: string;
  disabled?: boolean;
  onChange?(changes: SupplyDraft): void;
}

/**
 * Whether onChange is given decides the form. With it the row has a stepper, and a reason field
 * while the line is short; without it the outcome stands there and the reason joins the small
 * print. Stepping back up to the full amount hides the field but does not clear the reason. A
 * whole order quantity allows no decimals, one such as 2.5 allows four.
 */
export function SupplyLine({ name, ordered, supplied, reason, disabled, onChange, ...line }: SupplyLineProps) {
  const isShort = isShortOf(supplied, ordered);
  return (
    <Stack gap="sm" className={styles.line}>
      <Row gap="sm" align="center">
        {line.leading}
        <Stack gap={0} className={styles.words}>
          <Text weight="semiBold">{name}</Text>
          <Text variant="sm" tone={isShort ? 'warning' : 'muted'} numeric>
            {dotted(line.about, isShort && !onChange && reason)}
          </Text>
        </Stack>
        {onChange ? (
          <QuantityStepper
            name={name}
            disabled={disabled}
            value={supplied}
            max={ordered}
            decimals={Number.isInteger(ordered) ? 0 : 4}
            onChange={(quantity) => onChange({ quantity })}
          />
        ) : (
          <Text numeric weight="semiBold">
            {line.outcome}
          </Text>
        )}
      </Row>
      {onChange && isShort && (
        <TextField
          label={`Why ${name} is short`}
          labelAt="hidden"
          placeholder="Why can't you supply this?"
          maxLength={200}
          value={reason ?? ''}
          onChange={(reason) => onChange({ reason })}
        />
      )}
    </Stack>
  );
}
