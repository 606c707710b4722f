// The words of the field home that follow the chosen period or shop.
import { counted } from '#lib/quantity.ts';
import type { NextStopShop } from './route.ts';

export const FIELD_HOME_PRESETS = ['all', 'today', 'thisWeek', 'thisMonth', 'lastMonth'] as const;

export type FieldHomePreset = (typeof FIELD_HOME_PRESETS)[number];

/**
 * A preset added to the list above does not compile until it has its words here.
 */
const PRESET_WORDS: Record<FieldHomePreset, string> = {
  all: '',
  today: 'today',
  thisWeek: 'this week',
  thisMonth: 'this month',
  lastMonth: 'last month',
};

/**
 * during('Due', 'today') gives 'Due today'. An empty word is filtered out before the join, so it
 * leaves no stray space in front of the full stop or 'yet'.
 */
const during = (text: string, preset: FieldHomePreset) => [text, PRESET_WORDS[preset]].filter(Boolean).join(' ');

export function orderCountNote(count: number, preset: FieldHomePreset = 'thisWeek'): string | null {
  // Rounds before the test, so 0.4 gives null instead of a note about 0 orders, and 0.5 counts as
  // one. NaN also ends in null.
  const orders = Math.round(count);
  return orders > 0 ? during(counted(orders, 'order'), preset) : null;
}

export const topAccountsSectionEyebrow = (preset: FieldHomePreset): string => during('Top accounts', preset);

export const outstandingSectionEyebrow = (preset: FieldHomePreset): string => during('Due', preset);

export const outstandingEmptyLine = (preset: FieldHomePreset): string =>
  `${during('No balances due for your customers', preset)}.`;

export const topAccountsEmptyLine = (preset: FieldHomePreset): string => `${during('No customer sales', preset)} yet.`;

export const beginVisitButtonLabel = (): string => 'Begin visit';

/**
 * A name of spaces counts as none, and the plain button label is read out.
 */
export const beginVisitAccessibilityLabel = (name?: string | null): string =>
  name?.trim() ? `Begin visit with ${name.trim()}` : beginVisitButtonLabel();

export function clientCarouselBadgeLabel(badge: NextStopShop['badge']): string {
  if (badge === 'nearest') return 'Nearest';
  // Whatever is neither nearest nor owing reads 'Today', a shop without a badge included.
  return badge === 'owing' ? 'Owing' : 'Today';
}
