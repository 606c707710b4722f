/*
 * Draws the chips that switch between current and archived pictures; the parent holds the choice,
 * and 'Current' sends the status `all`.
 */
import type { MediaStatus } from '#services/catalog/media-library.ts';
import { FilterChip, Row } from '#ui/index.ts';

const LABELS = [
  ['all', 'Current'],
  ['archived', 'Archived'],
] as const;

export const MediaStatusChips = ({ value, onChange }: { value: MediaStatus; onChange(status: MediaStatus): void }) => (
  <Row>
    {LABELS.map(([status, label]) => (
      <FilterChip key={status} label={label} selected={status === value} onPress={() => onChange(status)} />
    ))}
  </Row>
);
