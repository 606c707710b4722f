import type { ReactNode } from 'react';
import { Radio, Row, Text } from '#ui/index.ts';
import styles from './preset-card.module.css';

interface PresetCardProps {
  id: string;
  /** Shared by the cards of one choice. */
  group: string;
  label: string;
  hint: string;
  isChosen: boolean;
  /** Also when the chosen one is pressed again. */
  onChoose(): void;
  /** How it would look. */
  children: ReactNode;
}

/** One way for the device to look, with a sample to judge it by. */
export function PresetCard({ id, group, label, hint, isChosen, onChoose, children }: PresetCardProps) {
  return (
    <label htmlFor={group + id} className={styles.preset}>
      <Row justify="space-between">
        <span>
          <Text as="div" weight="semiBold">
            {label}
          </Text>
          <Text variant="sm" tone="neutral">
            {hint}
          </Text>
        </span>
        {/* A radio button that is chosen reports no change. */}
        <Radio
          id={group + id}
          name={group}
          checked={isChosen}
          onChange={onChoose}
          onClick={() => isChosen && onChoose()}
        />
      </Row>
      {children}
    </label>
  );
}
